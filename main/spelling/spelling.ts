import type { ChildProcess } from 'node:child_process'
import type { Spellchecker } from '@tesselwick/desktop/types/spellchecker.ts'
import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import type { Logger } from '@tesselwick/shared/logger.ts'
import { z } from 'zod'
import { createJobProcesses, startJobProcess } from '../base/jobs/job-processes.ts'
import type { SPELLING_JOBS } from './spelling-jobs.ts'

const ENTRY = new URL('./spelling-process.ts', import.meta.url)
/** Enough for several large dictionaries on a busy computer. */
const LIMIT_MS = 30_000
/** After this long without typing, the process ends to free its memory. */
const IDLE_MS = 5 * 60_000
/** Load dictionaries only after this much typing. People who write just a few words rarely correct any, and can wait if they do. */
const WRITING_MS = 3000
/** After a pause this long, the dictionaries may have been unloaded, so prepare them again. */
const PAUSE_MS = 60_000
/** A late menu is worse than one without corrections. Only the first may have to wait for the dictionaries. */
const MENU_WAITS_MS = 400

/** A word found by `wordAtCaret`. It comes from windows and from any web page, so it must be validated. */
export const WordSchema = z.string().regex(/^[\p{L}\p{M}'’]{2,60}$/u)

export type Spelling = {
  /** Call while the person is typing, so that the dictionaries are loaded by the time a correction is needed. */
  prepare: () => void
  /** Suggestions for a word, likeliest first. Undefined if the word is correct, or if there is no answer in time. */
  correctionsOf: (word: string) => Promise<string[] | undefined>
  canAddWords: () => boolean
  /** Adds a word to the person's own, so that the browser accepts it too. */
  addWord: (word: string) => Promise<void>
}

type SpellingServices = { logger: Logger; spellchecker: () => Spellchecker | undefined; start?: () => ChildProcess }

/** Finds corrections in a separate process, with the same dictionaries as the browser. */
export function createSpelling(services: SpellingServices): Spelling {
  const { logger, spellchecker, start = () => startJobProcess(ENTRY) } = services
  /** Set while the last question is still unanswered after its time was up. Until then, no other menu waits. */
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
