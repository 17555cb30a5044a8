import { stripMarkdown } from './strip-markdown.ts'

const TABLE_DIVIDER = /^[ \t>]*(?:\|[ \t]*)?:?-+:?[ \t]*(?:\|[ \t]*:?-+:?[ \t]*)*(?:\|[ \t]*)?$/
const CELL_END = /(?<!\\)\|/
const TAG =
  /<\/?(?:a|b|blockquote|br|center|code|del|details|div|em|font|h[1-6]|hr|i|img|ins|kbd|li|mark|ol|p|picture|s|small|source|span|strong|sub|summary|sup|table|tbody|td|th|thead|tr|u|ul)(?:\s[^<>]*)?\/?>/gi
const SPACED = /^<\/?(?:br|div|li|p|td|th|tr)\b/i
const ENTITIES: Record<string, string> = { amp: '&', gt: '>', lt: '<', nbsp: ' ', quot: '"' }

/**
 * Turns one line of Markdown into the words that readers of the rendered text see, for lists that don't render Markdown. To recognize a
 * table's row, it needs the next line too. Empty if the line shows no words.
 */
export function plainLine(line: string, next = ''): string {
  if (TABLE_DIVIDER.test(line) || line.trimStart().startsWith('<!--')) return ''
  const isRow = line.includes('|') && (/^[ \t]*\|.*\|[ \t]*$/.test(line) || (next.includes('-') && TABLE_DIVIDER.test(next)))
  const texts = isRow ? line.split(CELL_END) : [line]
  return texts.map(wordsOf).filter(Boolean).join(' · ')
}

function wordsOf(text: string): string {
  const bare = text
    .replace(TAG, (tag) => (SPACED.test(tag) ? ' ' : ''))
    .replace(/\[\^[^\]\s]{1,40}\]/g, '')
    .replaceAll('$$', '')
  return stripMarkdown(bare)
    .replace(/^\s*\[[ xX]\]\s/, '')
    .replace(/\\([!-/:-@[-`{-~])/g, '$1')
    .replace(/&(amp|gt|lt|nbsp|quot);/g, (_, name: string) => ENTITIES[name])
    .replace(/<(https?:[^<>\s]+)>/g, '$1')
    .replace(/(?<!\s)\s+/g, ' ')
    .trim()
}
