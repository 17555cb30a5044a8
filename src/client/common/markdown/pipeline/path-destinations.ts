import { editProse } from './edit-prose.ts'

/**
 * Models write links to files with the file's plain name, such as "[plan](My Notes/plan.md)". Because of the space, Markdown doesn't read
 * that as a link. This puts such destinations into angle brackets, where spaces are allowed.
 */
export function bracketPathLinkDestinations(markdown: string): string {
  if (!markdown.includes('](')) return markdown
  return editProse(markdown, bracketOutsideCodeSpans)
}

/** A code span, or the destination of a link. The destination may contain one level of parentheses, and a title may follow it. */
const SPAN_OR_DESTINATION = /(`+)(?!`)[^]*?(?<!`)\1(?!`)|\]\(([^()\n<]*(?:\([^()\n]*\)[^()\n]*)*)\)/g

const TITLE = /(?<!\s)\s+(?:"[^"]*"|'[^']*')$/
/** No path is longer than this. The limit matters because each part of a destination is checked several times. */
const MAX_DESTINATION_LENGTH = 4096

function bracketOutsideCodeSpans(prose: string): string {
  return prose.replace(SPAN_OR_DESTINATION, (whole, _ticks, inner: string | undefined) => {
    const destination = inner?.trim() ?? ''
    if (destination.length > MAX_DESTINATION_LENGTH) return whole
    const [title = ''] = TITLE.exec(destination) ?? []
    const path = destination.slice(0, destination.length - title.length)
    return isPathWithSpace(path) ? `](<${path}>${title})` : whole
  })
}

/** Only accepts text that looks like a file or folder. "[1](see the note)" isn't a link in Markdown and shouldn't become one. */
const isPathWithSpace = (text: string): boolean =>
  /\s/.test(text) &&
  !/[<>]/.test(text) &&
  (!/^[a-z][a-z\d+.-]+:/i.test(text) || /^(?:file|workspace|tesselwick):/i.test(text)) &&
  /[/\\]|\.[a-z\d]{1,8}(?:#\S*)?$/i.test(text)
