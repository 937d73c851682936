// The support library beside its peers.
void BenchmarkNumbers();

int main() { BenchmarkNumbers(); }
