#pragma once

namespace Velmar {

class Draw;
class Person;

// Hosts and guests that are processes of their own, and are killed amid their work. Whatever they have answered is there afterwards,
// and of a commit that was under way all or nothing.
void KillGuest(Person& me, Draw& draw);
void KillHost(Person& me, Draw& draw);
// Whoever worked there goes on with the next host, and changes nothing that somebody else has changed meanwhile.
void ChangeHosts(Person& me, Draw& draw);
// What one of several places refuses stays with who has entered it, and comes there once.
void CommitInSeveralPlaces(Person& me, Draw& draw);

int PlayPart(char const* const*
                 arguments);  // of such a process, by its name and what it needs; it never ends by itself

}  // namespace Velmar
