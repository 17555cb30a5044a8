import type { ChildProcess } from 'node:child_process'
import type { Spellchecker } from '@tesselwick/desktop/types/spellchecker.ts'
import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import type { Logger } from '@tesselwick/shared/logger.ts'
import { z } from 'zod'
import { createJobProcesses, startJobProcess } from '../base/jobs/job-processes.ts'
import type { SPELLING_JOBS } from './spelling-jobs.ts'

const ENTRY = new URL(import.meta.filename.endsWith('.ts') ? './spelling-process.ts' : './spelling-process.js', import.meta.url)
/** Several large dictionaries on a busy computer. */
const LIMIT_MS = 30_000
/** Then nobody writes any more, and the memory is given back. */
const IDLE_MS = 5 * 60_000
/** Whoever writes only a few words seldom corrects any, and then waits for the dictionaries. */
const WRITING_MS = 3000
/** After a pause of this length, writing begins anew, and the dictionaries may be gone. */
const PAUSE_MS = 60_000
/** A menu that opens late is worse than one without corrections. The first may have to wait for the dictionaries, the others take no time. */
const MENU_WAITS_MS = 400

/** What `wordAtCaret` finds. It comes from windows and from strangers' pages. */
export const WordSchema = z.string().regex(/^[\p{L}\p{M}'’]{2,60}$/u)

export type Spelling = {
  /** Called while somebody writes: by the time that they want a correction, the dictionaries are there. */
  prepare: () => void
  /** What may have been meant by a word, the likeliest first. Nothing for one that is right, or when that can't be told in time. */
  correctionsOf: (word: string) => Promise<string[] | undefined>
  canAddWords: () => boolean
  /** From now on the word is right, also for the browser. */
  addWord: (word: string) => Promise<void>
}

type SpellingServices = { logger: Logger; spellchecker: () => Spellchecker | undefined; start?: () => ChildProcess }

/** Corrects words in a process of its own, with what the browser checks them by. */
export function createSpelling(services: SpellingServices): Spelling {
  const { logger, spellchecker, start = () => startJobProcess(ENTRY) } = services
  /** What was asked last had no answer in time. Until there is one, no other menu waits. */
  let isLate = false
  const processes = createJobProcesses<typeof SPELLING_JOBS>({
    start,
    limitMs: LIMIT_MS,
    idleMs: IDLE_MS,
    crowdedMs: LIMIT_MS,
    mostProcesses: 1,
  })
  const writing = { since: 0, lately: -Infinity, preparedAt: -Infinity }
  const places = () => {
    const own = spellchecker()
    return own && { dictionaries: own.dictionaries, languages: own.languages, ownWords: own.ownWords }
  }
  const failed = (error: unknown): undefined => {
    logger.warn('The dictionaries could not be used', error)
  }

  return {
    prepare() {
      const now = performance.now()
      if (now - writing.lately > PAUSE_MS) writing.since = now
      writing.lately = now
      const given = places()
      if (!given || now - writing.since < WRITING_MS || now - writing.preparedAt < PAUSE_MS) return
      writing.preparedAt = now
      processes.run('prepare', given).then(() => (isLate = false), failed)
    },
    async correctionsOf(word) {
      const given = places()
      if (!given) return undefined
      const corrections = processes.run('correct', { places: given, word }).then((found) => {
        isLate = false
        return { found }
      }, failed)
      if (isLate) return undefined
      const answer = await withinTimeout(corrections, MENU_WAITS_MS)
      isLate = answer === undefined
      return answer?.found
    },
    canAddWords: () => spellchecker()?.addWord !== undefined,
    async addWord(word) {
      await spellchecker()
        ?.addWord?.(word)
        .catch((error: unknown) => logger.error('The word could not be added to the dictionary', error))
    },
  }
}
