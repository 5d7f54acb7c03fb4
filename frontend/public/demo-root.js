// For a demonstration that is served under another path: the router reads the path once, when it is made.
;(() => history.replaceState(history.state, '', '/' + location.search + location.hash))()
