/*
 * Finds settings by words that their titles don't contain, in two ways. One is fuzzy and ranks
 * phrase by phrase; the other is strict, compares beginnings of words and keeps the order of the
 * entries. Both look up extra words by entry id, and an id without any just adds none, so renaming
 * an id elsewhere silently loses its words.
 */
import { foldMarks } from '@tesselwick/shared/folding.ts'
import { boundedFuzzy, fuzzyPlaces } from '../../../kit/find/bounded-fuzzy.ts'
import type { SettingsEntry } from '../../../common/settings/settings-index.ts'

const SIGNING_IN = ['log in', 'log out', 'sign in', 'sign out', 'subscription']
const PLANS = [...SIGNING_IN, 'plan', 'usage']
const PLACES = ['privacy', 'security', 'access']

/** Other words that people use for a setting. */
const OTHER_WORDS: Readonly<Record<string, readonly string[]>> = {
  theme: ['appearance', 'colors', 'colours', 'color scheme', 'dark mode', 'light mode'],
  zoom: ['font size', 'text size', 'interface scale', 'bigger', 'smaller', 'magnify'],
  notifications: ['alerts', 'banners', 'reminders'],
  'dictation-microphone': ['voice', 'speech', 'audio input'],
  'dictation-sounds': ['beep', 'mute'],
  'suggest-next-message': ['suggestions', 'follow-ups', 'autocomplete'],
  'share-actions': ['privacy', 'activity', 'context'],
  'block-ads': ['adblocker', 'advertising', 'trackers', 'privacy'],
  version: ['about', 'check for updates', 'upgrade', 'release notes', 'build number'],
  'send-error-reports': ['crash reports', 'privacy', 'telemetry'],
  'offer-feedback': ['surveys', 'ratings'],
  'developer-mode': ['advanced', 'debug', 'error details'],
  'app-log': ['diagnostics', 'logs', 'errors', 'troubleshooting'],
  account: [...SIGNING_IN, 'profile', 'email address'],
  'chatgpt-account': [...PLANS, 'OpenAI'],
  'claude-account': [...PLANS, 'Anthropic'],
  'grok-account': [...PLANS, 'xAI'],
  'add-provider': ['API key', 'models', 'local server', 'Ollama', 'OpenRouter'],
  'memory-folder': ['notes', 'facts about me'],
  'place:desktop': PLACES,
  'place:documents': PLACES,
  'place:downloads': PLACES,
  'place:passwords': PLACES,
  'place:drives': [...PLACES, 'USB stick', 'external disk'],
  'place:appFiles': PLACES,
  'every-folder': [...PLACES, 'approvals', 'sandbox', 'reset permissions'],
  'tesselwick-folder': ['workspace', 'data location', 'disk space', 'move', 'backup'],
  'see-activity': ['history'],
  'export-activity': ['CSV', 'spreadsheet'],
  'clear-activity': ['delete history', 'erase'],
  'new-skill': ['instructions', 'slash commands'],
  'release-channel': ['beta', 'nightly', 'updates'],
}

const matcher = boundedFuzzy({ intraMode: 1 })

/** The entries that match a search by other words than their titles, or by their second line. Best first, without duplicates. */
export function matchOtherWords(entries: readonly SettingsEntry[], search: string): SettingsEntry[] {
  // One item per phrase, so a search is compared with each phrase by itself. The entry for
  // `version` gives five items, or six if it has a detail.
  const known = entries.flatMap((entry) =>
    [...(entry.detail ? [entry.detail] : []), ...(OTHER_WORDS[entry.id] ?? [])].map((words) => ({ entry, words })),
  )
  // Has to stay parallel to `known`, because `place` is an index into both.
  const texts = known.map(({ words }) => foldMarks(words))
  // A set keeps the first occurrence, so an entry that matches by several phrases takes the rank
  // of its best one.
  return [...new Set(fuzzyPlaces(matcher, texts, search).map(({ place }) => known[place].entry))]
}

/**
 * Splits at everything but letters and digits: “Follow-ups” becomes “follow” and “ups”.
 */
const wordsOf = (text: string) => text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? []

/** The entries in which each word of a search is the beginning of a word. For searches that cover more than Settings. */
export function settingsNamed(entries: readonly SettingsEntry[], search: string): SettingsEntry[] {
  const terms = wordsOf(search)
  // At least one word needs three characters, so “in” finds nothing but “log in” is searched. This
  // also stops an empty search, for which `every` below would be true for all entries.
  if (!terms.some(({ length }) => length > 2)) return []
  return entries.filter(({ detail = '', id, title }) => {
    // Words from all phrases are pooled, so “dark app” finds `theme` through “dark mode” and
    // “appearance”.
    const known = wordsOf([title, detail, ...(OTHER_WORDS[id] ?? [])].join(' '))
    return terms.every((term) => known.some((word) => word.startsWith(term)))
  })
}
