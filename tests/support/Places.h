#pragma once

// Where the tests' data, servers and drivers lie. The build writes the one source with these paths, so that all others compile alike
// in every checkout.
extern char const kTestData[], kEmptyServer[], kScriptedDriver[], kNarrowDriver[], kAnswersMySQL[],
    kFakeDiscovery[];
