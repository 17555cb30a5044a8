import { wordAtCaret } from '@tesselwick/desktop/page/word-at-caret.ts'
import { writeText } from '@tesselwick/desktop/page/write-text.ts'
import type { MenuRow } from '../../../shared/menus.ts'
import { rpcClient } from '../../common/base/rpc/client.ts'

/** The menu rows for a misspelled word, and what each row does, by its id. */
type SpellingAtCaret = { groups: MenuRow[][]; acts: ReadonlyMap<string, () => unknown> }

export async function spellingAtCaret(): Promise<SpellingAtCaret | undefined> {
  const written = document.activeElement
  const word = wordAtCaret()
  if (word === undefined) return undefined
  const found = await rpcClient.spelling.corrections.call({ word })
  if (!found) return undefined
  const { canAddWord, corrections } = found
  const correct = (by: string) =>
    // Wait for the closing menu to return the focus.
    requestAnimationFrame(() => {
      if (written instanceof HTMLElement) written.focus()
      wordAtCaret({ word, by }, writeText)
    })
  const rows = corrections.map((by, at): MenuRow => ({ type: 'row', id: `correction-${at}`, label: by, isVerbatim: true }))
  const none: MenuRow = { type: 'row', id: 'noGuesses', label: 'No Guesses Found', isDisabled: true }
  return {
    groups: [rows.length ? rows : [none], canAddWord ? [{ type: 'row', id: 'addWord', label: 'Add to Dictionary' }] : []],
    acts: new Map<string, () => unknown>([
      ...corrections.map((by, at) => [`correction-${at}`, () => correct(by)] as const),
      ['addWord', () => rpcClient.spelling.addWord.call({ word })],
    ]),
  }
}
