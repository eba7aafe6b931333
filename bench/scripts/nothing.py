import vorex
