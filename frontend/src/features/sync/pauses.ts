/** In ms, after that many failures in a row. */
export const pauseAfter = (failures: number) => Math.min(30_000, 1000 * 2 ** (failures - 1))
