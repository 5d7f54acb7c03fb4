# vte.py COLUMNS ROWS LINES COMMAND: a bare terminal of the desktop's usual widget, for as long as the command runs.
import sys

import gi

gi.require_version("Gtk", "3.0")
gi.require_version("Vte", "2.91")
from gi.repository import GLib, Gtk, Vte

columns, rows, lines = map(int, sys.argv[1:4])
terminal = Vte.Terminal(scrollback_lines=lines)
terminal.set_size(columns, rows)
terminal.connect("child-exited", Gtk.main_quit)
terminal.spawn_sync(Vte.PtyFlags.DEFAULT, None, ["/bin/sh", "-c", sys.argv[4]], None, GLib.SpawnFlags.DEFAULT)
window = Gtk.Window(child=terminal)
window.show_all()
Gtk.main()
