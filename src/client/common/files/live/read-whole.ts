import type { ReadText, TextFiles } from './text-files.ts'

/** How soon to look again when a program is still writing the file. */
export const LOOK_AGAIN_MS = 250
const READ_AGAIN_MS = 30
const CUT_READS = 8
/**
 * How long a file may stay half-written before its current text is shown. This is short if its reader may be waiting for news, and longer
 * if the person is typing.
 */
const READERS_PATIENCE_MS = 1000
const WRITERS_PATIENCE_MS = 10_000
const END_CHARS = 64

/** `mid-line`: the text is shorter and has lost its last line break, as if a sync service had only brought the first part so far. */
export type Cut = boolean | 'mid-line'

/**
 * Whether a file's text lacks the end of the previous version, so that it may still be incomplete. Text that was only appended to doesn't
 * count.
 */
export function mayBeCut(content: string, before: { text: () => string; end: (chars: number) => string }): Cut {
  if (content.endsWith(before.end(END_CHARS))) return false
  const text = before.text()
  if (content.startsWith(text)) return false
  return content.length >= text.length || content.endsWith('\n') || !text.endsWith('\n') || 'mid-line'
}

type WholeReader = {
  files: Pick<TextFiles, 'isBeingWritten' | 'read'>
  /** Returns where the file is now. */
  path: () => string
  isCut: (content: string) => Cut
  /** Whether the person was just typing and would lose their place. */
  isTyping: () => boolean
}

/**
 * Many programs empty a file and then fill it again, some of them slowly. A read in between would find an incomplete text, and the person
 * would lose their place in the file. Returns a function that gives undefined while such a program is writing.
 */
export function createWholeReader({ files, path, isCut, isTyping }: WholeReader): (found: ReadText) => Promise<ReadText | undefined> {
  let cutSince = 0
  const isHalf = ({ content, saveable }: ReadText) => !saveable || isCut(content) !== false

  /** Reads again until two reads give the same text. */
  async function settled(found: ReadText): Promise<ReadText> {
    let read = found
    for (let reads = 0; reads < CUT_READS && isHalf(read); reads++) {
      await new Promise((resolve) => setTimeout(resolve, READ_AGAIN_MS))
      const again = await files.read(path())
      const isStill = again.version === read.version
      read = again
      if (isStill) break
    }
    return read
  }

  return async (found) => {
    let read = await settled(found)
    while (isHalf(read)) {
      const isBeingWritten = await files.isBeingWritten?.(path())
      if (isBeingWritten || isCut(read.content) === 'mid-line') {
        cutSince ||= Date.now()
        return Date.now() - cutSince > (isBeingWritten && isTyping() ? WRITERS_PATIENCE_MS : READERS_PATIENCE_MS) ? read : undefined
      }
      // The program may have finished since the last read.
      const last = await files.read(path())
      if (last.version === read.version) break
      read = await settled(last)
    }
    cutSince = 0
    return read
  }
}
