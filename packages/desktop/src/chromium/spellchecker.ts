import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Spellchecker } from '../types/spellchecker.ts'
import { runExpression } from './app-window.ts'
import type { Pipe } from './pipe.ts'

/** Only the scripts of the browser's settings reach the spellchecker. This is the smallest page among them. */
const SETTINGS = 'chrome://settings/strings.m.js'
const PAGE_WITHIN_MS = 10_000
const LOOK_MS = 20

type SpellcheckerOptions = { pipe: Pipe; profile: string; languages: readonly string[] }
export type OwnSpellchecker = {
  spellchecker: Spellchecker
  /** Whether it has this page open at the moment: neither a window of the app nor a stranger's. */
  isUsing: (address: string) => boolean
}

export function createSpellchecker({ languages, pipe, profile }: SpellcheckerOptions): OwnSpellchecker {
  const { browser, session: sessionOf } = pipe
  let asks = 0

  async function addWord(word: string) {
    asks++
    let page: string | undefined
    try {
      // Hidden, this page ends the browser. A minimised window takes neither the screen nor the keyboard.
      const out = { newWindow: true, background: true, focus: false, windowState: 'minimized' } as const
      const { targetId } = await browser.send('Target.createTarget', { url: SETTINGS, ...out })
      page = targetId
      const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true })
      const run = (expression: string) => runExpression(sessionOf(sessionId), expression)
      const isThere = () => run(`location.href === '${SETTINGS}' && 'languageSettingsPrivate' in chrome`).catch(() => false)
      for (const latest = Date.now() + PAGE_WITHIN_MS; (await isThere()) !== true; await wait(LOOK_MS))
        if (Date.now() > latest) throw new Error('The browser’s settings did not answer')
      // The second answers once the first is done.
      await run(
        `chrome.languageSettingsPrivate.addSpellcheckWord(${JSON.stringify(word)}), chrome.languageSettingsPrivate.getSpellcheckWords()`,
      )
    } finally {
      asks--
      if (page !== undefined) browser.tell('Target.closeTarget', { targetId: page })
    }
  }

  return {
    isUsing: (address) => asks > 0 && address === SETTINGS,
    spellchecker: {
      languages,
      dictionaries: path.join(profile, 'Dictionaries'),
      ownWords: path.join(profile, 'Default', 'Custom Dictionary.txt'),
      addWord,
    },
  }
}
