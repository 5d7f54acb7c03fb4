/** In ms, after that many failures in a row. */
export const pauseAfter = (failures: number, longest = 30_000) =>
  Math.min(longest, 1000 * 2 ** (failures - 1))
