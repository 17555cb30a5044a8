import { endsFence, fenceMarksOf } from './code-fences.ts'
import { splitFrontMatter } from './split-front-matter.ts'

/** Shorter lines were ended by somebody, not by the width of a page. */
const MIN_WRAPPED_LENGTH = 60

/**
 * Whether the line breaks within a Markdown text's paragraphs are meant, as in an address or a greeting. In a text that was wrapped at some
 * width, they stand where the next word would have passed it, and say nothing. Ask once for a whole text, when it is opened, so that it
 * doesn't change under somebody who writes in it. In replies, every line is meant.
 */
export function keepsLineBreaks(source: string): boolean {
  let breaks = 0
  let wrapped = 0
  for (const lines of paragraphsOf(splitFrontMatter(source).body)) {
    const width = lines.reduce((longest, line) => Math.max(longest, line.trimEnd().length), MIN_WRAPPED_LENGTH)
    for (const [index, next] of lines.slice(1).entries()) {
      const line = lines[index]
      if (HARD_BREAK.test(line)) continue
      breaks++
      if (line.trimEnd().length + 1 + FIRST_WORD.exec(next)![1].length > width) wrapped++
    }
  }
  return wrapped * 2 <= breaks
}

/** Mail programs break lines before they are longer than this. */
const MAX_MAIL_LINE = 80
/** Copied rows and links may be equally long, too, but nobody has broken them. */
const CELLS_OR_LINKS = /\t|^\S+\n/

/**
 * Joins the lines of paragraphs that a mail program has broken: the next word never fitted. It takes two such breaks to know, so that neither two
 * long lines nor a list run together.
 */
export function joinMailLines(text: string): string {
  const width = text.split('\n').reduce((longest, line) => Math.max(longest, line.trimEnd().length), 0)
  if (width < MIN_WRAPPED_LENGTH || width > MAX_MAIL_LINE) return text
  return text.replace(/.+(?:\n.+){2,}/g, (paragraph) => {
    if (CELLS_OR_LINKS.test(paragraph)) return paragraph
    const lines = paragraph.split('\n')
    const isBroken = lines.slice(1).every((next, index) => lines[index].trimEnd().length + 1 + FIRST_WORD.exec(next)![1].length > width)
    return isBroken ? lines.map((line) => line.trimEnd()).join(' ') : paragraph
  })
}

const HARD_BREAK = /(?: {2}|\\)$/
const FIRST_WORD = /^[\s>]*(\S*)/
/** Lines that belong to no paragraph: headings and their underlines, rules, definitions, pictures and HTML. */
const OUTSIDE = /^[\s>]*(?:#{1,6}\s|[=*_-][\s=*_-]*$|\[[^\]]+\]:|\[?!\[|<[a-z/!?]|$)/i
const ITEM = /^[\s>]*(?:[-*+]|\d{1,9}[.)])\s/
const TABLE_RULE = /^[\s>]*\|?\s*:?-+:?\s*\|[\s|:-]*$/
const INDENTED_CODE = /^(?: {4}|\t)/

/** The lines of each paragraph, and of each item in a list. */
function* paragraphsOf(text: string): Generator<string[]> {
  let lines: string[] = []
  let fence: string | undefined
  let isInList = false
  for (const line of text.split(/\r?\n/)) {
    const opened = fence === undefined ? fenceMarksOf(line) : undefined
    const isItem = ITEM.test(line)
    const isCode = !lines.length && !isInList && INDENTED_CODE.test(line)
    if (fence !== undefined || opened !== undefined || isCode || isItem || OUTSIDE.test(line)) {
      if (lines.length > 1 && !lines.some((row) => TABLE_RULE.test(row))) yield lines
      lines = []
    }
    if (fence !== undefined) fence = endsFence(line.replace(/^[\s>]+/, ''), fence) ? undefined : fence
    else if (opened !== undefined) fence = opened
    else if (isItem || !(isCode || OUTSIDE.test(line))) {
      isInList = isItem || (isInList && (lines.length > 0 || /^\s/.test(line)))
      lines.push(line)
    }
  }
  if (lines.length > 1 && !lines.some((row) => TABLE_RULE.test(row))) yield lines
}
