// In place of the page's worker, and with passwords that cost nothing.
export const keyStretching = { 'argon2id-custom': { memory: 8, iterations: 1, parallelism: 1 } }

export const withExchange = work => work()

export const opaque = async (step, input) => window.opaque[step](input)
