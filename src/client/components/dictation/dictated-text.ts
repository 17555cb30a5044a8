/** Spaces and tabs at the very end give way to what is dictated. */
const written = (text: string) => text.replace(/[ \t]+$/, '')

/** What a text becomes by the words that are dictated after it: takes that follow one another read as one passage. */
export function appendDictatedText(text: string, dictated: string): string {
  const words = dictated.trim()
  if (!words) return text
  const before = written(text)
  return before.trim() ? `${before}${leadAfter(before)}${words}` : words
}

const leadAfter = (before: string) => (/[\r\n]$/.test(before) ? '' : ' ')

/** The same in a field that holds only so much. `trimmed`: some words found no room. */
export function appendDictatedTextWithin(text: string, dictated: string, maxLength: number): { text: string; trimmed: boolean } {
  const whole = appendDictatedText(text, dictated)
  if (whole.length <= maxLength) return { text: whole, trimmed: false }
  const words = dictated.trim()
  const before = written(text)
  const room = maxLength - (before.trim() ? before.length + leadAfter(before).length : 0)
  if (!words || room <= 0) return { text, trimmed: words !== '' }
  return { text: appendDictatedText(text, cutAtWord(words, room)), trimmed: true }
}

/** The start of the words that fits, up to the end of a word unless not one of them fits. */
function cutAtWord(words: string, room: number): string {
  const cut = words.slice(0, room)
  if (/^\s?$/.test(words.charAt(room))) return cut
  const lastBlank = cut.search(/\s+\S*$/)
  return lastBlank > 0 ? cut.slice(0, lastBlank) : cut
}
