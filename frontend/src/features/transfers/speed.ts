const span = 5000
/** The list of jobs can come only every two seconds, so only a longer silence says that nothing moves. */
const silence = 2500
const shortestSpan = 200

/** Bytes a second over the last five seconds, from a count that is looked at now and then. */
export class SpeedMeter {
  private samples: { time: number; bytes: number }[] = []

  /** Gives nothing as long as the speed can't be told. */
  measure(bytes: number, now: number): number | undefined {
    const before = this.samples.at(-1)
    if (before && bytes < before.bytes) this.samples = [] // a file starts again from its first byte
    if (bytes !== before?.bytes) this.samples.push({ time: now, bytes })

    const last = this.samples.at(-1)!
    const end = now - last.time > silence ? now : last.time
    // The oldest sample that stays is the last one from before the span.
    while (this.samples[1] && this.samples[1].time <= end - span) this.samples.shift()
    const first = this.samples[0]!
    return end - first.time < shortestSpan
      ? undefined
      : ((last.bytes - first.bytes) * 1000) / (end - first.time)
  }
}
