// As `jsx-runtime`, for the development server and the tests.
import { Fragment, jsxDEV as make } from 'react/jsx-dev-runtime'

import { boundProps } from './bound-props'

export type { JSX } from 'react/jsx-dev-runtime'
export { Fragment }

export const jsxDEV: typeof make = (type, props, ...rest) => make(type, boundProps(type, props), ...rest)
