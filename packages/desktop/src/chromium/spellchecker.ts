import path from 'node:path'
import type { Spellchecker } from '../types/spellchecker.ts'
import type { HelperExtension } from './helper-extension.ts'

/** Without a helper that the browser's settings are open to, no word can be added. */
type SpellcheckerOptions = { helper: HelperExtension | undefined; profile: string; languages: readonly string[] }

export function createSpellchecker({ helper, languages, profile }: SpellcheckerOptions): Spellchecker {
  return {
    languages,
    dictionaries: path.join(profile, 'Dictionaries'),
    ownWords: path.join(profile, 'Default', 'Custom Dictionary.txt'),
    addWord:
      helper &&
      (async (word) => {
        const settings = 'chrome.languageSettingsPrivate'
        // The second answers once the first is done.
        await helper.run(`${settings}.addSpellcheckWord(${JSON.stringify(word)}), ${settings}.getSpellcheckWords()`)
      }),
  }
}
