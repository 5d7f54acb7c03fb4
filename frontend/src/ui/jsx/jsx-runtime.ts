// All elements of the page are made here, so that no screen can forget to cut overlong texts that others wrote.
import { Fragment, jsx as make, jsxs as makeWithMany } from 'react/jsx-runtime'

import { boundProps } from './bound-props'

export type { JSX } from 'react/jsx-runtime'
export { Fragment }

export const jsx: typeof make = (type, props, key) => make(type, boundProps(type, props), key)
export const jsxs: typeof makeWithMany = (type, props, key) =>
  makeWithMany(type, boundProps(type, props), key)
