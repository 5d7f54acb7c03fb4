import { createElement as make } from 'react'

import { boundNode, boundProps } from './bound-props'

/** For an element whose key stands behind other props: the compiler makes those with this. */
export const createElement = ((type: string, props: object, ...children: React.ReactNode[]) =>
  make(type, boundProps(type, props), ...children.map(child => boundNode(child)))) as typeof make
