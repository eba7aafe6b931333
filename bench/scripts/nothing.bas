' Nothing.
