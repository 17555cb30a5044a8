import type { Readable } from 'node:stream'

/** How long to wait for more output after the program has ended, if something that it left running keeps the output open. */
const LEFT_OPEN_MS = 300

export type Collected = { bytes: Buffer; isOverLimit: boolean }

/** Keeps the beginning of an output, up to a limit. Drops the chunk that exceeds it and all later ones. */
export class KeptStart {
  readonly #limit: number
  readonly #chunks: Buffer[] = []
  #size = 0
  #isOverLimit = false

  constructor(limit: number) {
    this.#limit = limit
  }

  write(chunk: Buffer): void {
    this.#isOverLimit ||= this.#size + chunk.length > this.#limit
    if (this.#isOverLimit) return
    this.#size += chunk.length
    this.#chunks.push(chunk)
  }

  collected(): Collected {
    return { bytes: Buffer.concat(this.#chunks), isOverLimit: this.#isOverLimit }
  }
}

/**
 * Reads a program's output, no faster than `take` accepts it. `exited` settles when the program has ended. Something that it left running
 * may keep the output open for days, so from then on silence counts as the end. The rest is still read and discarded, because closing the
 * output would end that process.
 */
export async function collect({
  exited,
  stream,
  take,
}: {
  stream: Readable | null | undefined
  exited: Promise<unknown>
  take: (chunk: Buffer) => void | Promise<void>
}): Promise<void> {
  if (!stream) return
  const { promise: finished, resolve: finish } = Promise.withResolvers<void>()
  let silence: NodeJS.Timeout | undefined
  let hasExited = false
  let isTaking = false
  let isSilent = false
  const awaitSilence = () => {
    isSilent = false
    clearTimeout(silence)
    if (hasExited && !isTaking) silence = setTimeout(lookOnceMore, LEFT_OPEN_MS)
  }
  // If this thread was busy, the timer can fire before anything was read. Check once more.
  const lookOnceMore = () => {
    isSilent = true
    setImmediate(() => isSilent && finish())
  }
  void exited.then(() => {
    hasExited = true
    awaitSilence()
  })
  let isDone = false
  stream.on('data', (chunk: Buffer) => {
    if (isDone) return
    awaitSilence()
    const taken = take(chunk)
    if (!taken) return
    stream.pause()
    isTaking = true
    const goOn = () => {
      isTaking = false
      stream.resume()
      if (!isDone) awaitSilence()
    }
    taken.then(goOn, goOn)
  })
  stream.on('error', finish)
  stream.on('close', finish)
  await finished
  isDone = true
  clearTimeout(silence)
  ;(stream as { unref?: () => void }).unref?.()
}
