// Measures in turns with the peer and prints ratios of the medians.
import { execFile, spawnSync } from 'node:child_process'
import { promisify } from 'node:util'

export const folder = process.argv[2]

function valuesOf(command, { stdout, stderr }) {
  // What ends in the background can still log behind them.
  const line = stdout.split('\n').findLast(line => /^[\d. ]+$/.test(line)) ?? ''
  const values = line.split(' ').map(Number)
  if (!values.every(value => value > 0)) throw Error(`${command.join(' ')}: ${stdout}${stderr}`)
  return values
}

// Programs log to their output, a line or two for each of thousands of files.
const options = { encoding: 'utf8', maxBuffer: Infinity }

/** A function gives its values; a program of the build prints them on its last line of numbers. */
export const measure = (program, ...args) => {
  if (typeof program === 'function') return program()
  return valuesOf([program, ...args], spawnSync(`${folder}/${program}`, args, options))
}

/** The same for a program beside which others may run. */
export const measureAside = async (program, ...args) =>
  valuesOf([program, ...args], await promisify(execFile)(`${folder}/${program}`, args, options))

const median = values => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]

export function compare(ours, theirs, rows, times = 11) {
  const runs = Array.from({ length: times }, () => [measure(...ours), measure(...theirs)])
  rows.forEach(([name, unit, most], i) =>
    printRatio(name, unit, most, ...[0, 1].map(side => runs.map(run => run[side][i]))),
  )
}

/** For two sides that are asked in the window: each call gives its time. */
export async function timeInTurns(name, most, ours, theirs, rounds = 11) {
  const times = [[], []]
  for (let round = 0; round < rounds; ++round) {
    times[0].push(await ours())
    times[1].push(await theirs())
  }
  printRatio(name, 'ms', most, ...times)
}

export function printRatio(name, unit, most, ours, theirs) {
  const [own, peer] = [median(ours), median(theirs)]
  const values = `${own.toFixed(0)} ${unit} : ${peer.toFixed(0)} ${unit}`
  console.log(`${name.padEnd(44)}${(own / peer).toFixed(2).padStart(6)}   at most ${most}   ${values}`)
}
