// Every program has the whole module.
