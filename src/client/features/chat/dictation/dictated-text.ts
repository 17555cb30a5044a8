/** Dictated text replaces spaces and tabs at the very end. */
const written = (text: string) => text.replace(/[ \t]+$/, '')

/**
 * Adds dictated words to a text. Consecutive dictations read as one passage. The words replace those in `instead`, if these are in the text
 * exactly once.
 */
export function appendDictatedText(text: string, dictated: string, instead?: string): string {
  const words = dictated.trim()
  if (!words) return text
  const around = instead ? text.split(instead) : []
  if (around.length === 2) return around.join(words)
  const before = written(text)
  return before.trim() ? `${before}${leadAfter(before)}${words}` : words
}

const leadAfter = (before: string) => (/[\r\n]$/.test(before) ? '' : ' ')

/** Like `appendDictatedText`, for a field with a maximum length. `trimmed` means that some words didn't fit. */
export function appendDictatedTextWithin(text: string, dictated: string, maxLength: number): { text: string; trimmed: boolean } {
  const whole = appendDictatedText(text, dictated)
  if (whole.length <= maxLength) return { text: whole, trimmed: false }
  const words = dictated.trim()
  const before = written(text)
  const room = maxLength - (before.trim() ? before.length + leadAfter(before).length : 0)
  if (!words || room <= 0) return { text, trimmed: words !== '' }
  return { text: appendDictatedText(text, cutAtWord(words, room)), trimmed: true }
}

/** As many whole words as fit. If not even the first one fits, it is cut. */
function cutAtWord(words: string, room: number): string {
  const cut = words.slice(0, room)
  if (/^\s?$/.test(words.charAt(room))) return cut
  const lastBlank = cut.search(/\s+\S*$/)
  return lastBlank > 0 ? cut.slice(0, lastBlank) : cut
}
