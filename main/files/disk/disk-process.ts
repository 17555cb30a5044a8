import type { LookName } from './disk.ts'
import { LOOKS, unanswered } from './looks.ts'

// The process of `disk.ts`: it answers one look at a time, and waits where a disk makes it wait.

export type Asked = { look: LookName; input: unknown }
export type Told =
  | { started: true }
  | { part: unknown }
  /** After the last one this process is no longer used. */
  | { answer: unknown; isLast: boolean }
  | { error: { message: string; code?: string } }

/** An orderly end would wait for threads that wait for a dead disk. */
const end = () => process.kill(process.pid, 'SIGKILL')
/** Whom nobody hears any more has nothing left to do. */
const tell = (told: Told, then?: () => void) => process.send?.(told, undefined, undefined, (error) => (error ? end() : then?.()))

async function answer({ input, look }: Asked) {
  const run = LOOKS[look] as (input: unknown, tellPart: (part: unknown) => void) => Promise<unknown>
  try {
    const found = await run(input, (part) => tell({ part }))
    const isLast = unanswered.looks > 0
    tell({ answer: found, isLast }, isLast ? end : undefined)
  } catch (error) {
    const { code, message } = error as NodeJS.ErrnoException
    tell({ error: { code, message } })
  }
}

process.on('message', (asked: Asked) => void answer(asked))
process.on('disconnect', end)
tell({ started: true })
