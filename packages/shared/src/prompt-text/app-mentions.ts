import { tesselwickAddress, tesselwickLinkOf } from '../app-links.ts'
import { markdownLinkText, splitMarkdownLinks } from './links.ts'
import type { TextSegment } from './split-by.ts'

export type AppMention = { name: string; slug: string }
type AppSegment = { kind: 'app'; app: AppMention }

export function appMentionToken(name: string, slug: string): string {
  return markdownLinkText(name, tesselwickAddress('app', slug))
}

/** Splits a line into links to apps and the text between them. Other links stay part of the text. */
export function splitAppMentions(line: string): (TextSegment | AppSegment)[] {
  const segments: (TextSegment | AppSegment)[] = []
  for (const part of splitMarkdownLinks(line)) {
    const target = part.kind === 'link' ? tesselwickLinkOf(part.href) : undefined
    const last = segments.at(-1)
    if (part.kind === 'link' && target?.kind === 'app') segments.push({ kind: 'app', app: { name: part.label, slug: target.name } })
    else {
      const text = part.kind === 'link' ? part.written : part.text
      if (last?.kind === 'text') last.text += text
      else segments.push({ kind: 'text', text })
    }
  }
  return segments
}
