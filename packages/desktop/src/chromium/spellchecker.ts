import path from 'node:path'
import type { Spellchecker } from '../types/spellchecker.ts'
import type { HelperExtension } from './helper-extension.ts'

type SpellcheckerOptions = { helper: HelperExtension; profile: string; languages: readonly string[] }

export function createSpellchecker({ helper, languages, profile }: SpellcheckerOptions): Spellchecker {
  return {
    languages,
    dictionaries: path.join(profile, 'Dictionaries'),
    ownWords: path.join(profile, 'Default', 'Custom Dictionary.txt'),
    async addWord(word) {
      const settings = 'chrome.languageSettingsPrivate'
      // The second answers once the first is done.
      await helper.run(`${settings}.addSpellcheckWord(${JSON.stringify(word)}), ${settings}.getSpellcheckWords()`)
    },
  }
}
