import type { Readable } from 'node:stream'

/** How long an output may stay silent, held by something that its program left running. */
const LEFT_OPEN_MS = 300

export type Collected = { bytes: Buffer; isOverLimit: boolean }

/** Keeps the start of an output, up to a limit; the piece that passes it and all later ones are left out. */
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
 * Reads what a program writes, no faster than `take` takes it. `exited` settles when the program has ended: what it
 * left running may hold the output open for days, so from then on silence is the end. Such a rest is read away, since
 * a closed output would end it.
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
  // After this thread was held up, the time is over before anything was read.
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
