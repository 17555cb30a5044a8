/**
 * Where `wanted` stands in `lines` as a run, overlapping ones included. Each line is looked at once or twice,
 * however often the beginning of `wanted` repeats.
 */
export function* runsOf(lines: readonly string[], wanted: readonly string[]): Generator<number> {
  if (!wanted.length) return
  const fallbacks = fallbacksOf(wanted)
  let matched = 0
  for (const [index, line] of lines.entries()) {
    while (matched > 0 && line !== wanted[matched]) matched = fallbacks[matched - 1] ?? 0
    if (line === wanted[matched]) matched++
    if (matched < wanted.length) continue
    yield index - wanted.length + 1
    matched = fallbacks[matched - 1] ?? 0
  }
}

/** For each beginning of `wanted`: how long a shorter beginning is that also ends it. */
function fallbacksOf(wanted: readonly string[]): Uint32Array {
  const fallbacks = new Uint32Array(wanted.length)
  let matched = 0
  for (let index = 1; index < wanted.length; index++) {
    while (matched > 0 && wanted[index] !== wanted[matched]) matched = fallbacks[matched - 1] ?? 0
    if (wanted[index] === wanted[matched]) matched++
    fallbacks[index] = matched
  }
  return fallbacks
}
