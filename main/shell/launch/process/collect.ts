import type { Readable } from 'node:stream'

/** Takes each piece of an output as it comes; the program is read no faster than that. */
export type LiveCopy = (bytes: Uint8Array) => void | Promise<void>

/** How long an output may stay silent, held by something that its program left running. */
const LEFT_OPEN_MS = 300

export type Collected = { bytes: Buffer; isOverLimit: boolean }

/**
 * Keeps what a program writes, up to a limit; the piece that passes it and all later ones are neither kept nor
 * copied. `exited` settles when the program has ended: what it left running may hold the output open for days, so
 * from then on silence is the end. Such a rest is read away, since a closed output would end it.
 */
export async function collect({
  exited,
  limit,
  live,
  stream,
}: {
  stream: Readable | null | undefined
  exited: Promise<unknown>
  limit: number
  live?: LiveCopy | undefined
}): Promise<Collected> {
  if (!stream) return { bytes: Buffer.alloc(0), isOverLimit: false }
  const kept: Buffer[] = []
  let size = 0
  let isOverLimit = false
  const { promise: finished, resolve: finish } = Promise.withResolvers<void>()
  let silence: NodeJS.Timeout | undefined
  let hasExited = false
  let isCopying = false
  const awaitSilence = () => {
    clearTimeout(silence)
    if (hasExited && !isCopying) silence = setTimeout(finish, LEFT_OPEN_MS)
  }
  void exited.then(() => {
    hasExited = true
    awaitSilence()
  })
  let isDone = false
  stream.on('data', (chunk: Buffer) => {
    if (isDone) return
    awaitSilence()
    if (isOverLimit || size + chunk.length > limit) {
      isOverLimit = true
      return
    }
    size += chunk.length
    kept.push(chunk)
    const copied = live?.(chunk)
    if (!copied) return
    stream.pause()
    isCopying = true
    const goOn = () => {
      isCopying = false
      stream.resume()
      if (!isDone) awaitSilence()
    }
    copied.then(goOn, goOn)
  })
  stream.on('error', finish)
  stream.on('close', finish)
  await finished
  isDone = true
  clearTimeout(silence)
  ;(stream as { unref?: () => void }).unref?.()
  return { bytes: Buffer.concat(kept), isOverLimit }
}
