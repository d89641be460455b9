// This site needs no service worker. One that is asked for does nothing.
