import { createElement as make } from 'react'

import { boundNode, boundProps } from './bound-props'

/** The compiler calls this in place of `jsx` for an element whose `key` comes after spread props. */
export const createElement = ((type: string, props: object, ...children: React.ReactNode[]) =>
  make(type, boundProps(type, props), ...children.map(child => boundNode(child)))) as typeof make
