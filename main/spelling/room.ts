/*
 * Lets windows ask for corrections and add words, after checking each word against `WordSchema`.
 */
import { z } from 'zod'
import { procedure } from '../base/procedures.ts'
import type { Room } from '../room.ts'
import { WordSchema, type Spelling } from './spelling.ts'

/** Corrections for words that are underlined in windows. */
export const spellingRoom = (spelling: Spelling) =>
  ({
    procedures: {
      spelling: {
        /** Called while the person is typing. */
        prepare: procedure.handler(() => spelling.prepare()),
        corrections: procedure.input(z.object({ word: WordSchema })).handler(async ({ input }) => {
          const corrections = await spelling.correctionsOf(input.word)
          // Null means that there is nothing to correct or no answer in time. An empty list still
          // counts as an answer, so the word can be added.
          return corrections ? { canAddWord: spelling.canAddWords(), corrections } : null
        }),
        addWord: procedure.input(z.object({ word: WordSchema })).handler(({ input }) => spelling.addWord(input.word)),
      },
    },
  }) satisfies Room
