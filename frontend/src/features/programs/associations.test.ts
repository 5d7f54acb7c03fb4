import { expect, test } from 'vitest'

import { programName } from './associations'

test.each([
  ['/usr/bin/gedit', 'gedit'],
  ['/usr/share/applications/gimp.desktop', 'gimp'],
  ['/usr/share/applications/org.gnome.TextEditor.desktop', 'TextEditor'],
])('the program at %j is called %j', (path, name) => expect(programName(path)).toBe(name))
