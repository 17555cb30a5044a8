import type { Node } from '@milkdown/kit/prose/model'
import { appMentionToken, splitAppMentions } from '@tesselwick/shared/prompt-text/app-mentions.ts'
import { dictatedToken, splitDictatedText } from '@tesselwick/shared/prompt-text/dictated.ts'
import { isWebPage, markdownLinkText, splitMarkdownLinks } from '@tesselwick/shared/prompt-text/links.ts'
import { skillMentionLabel, skillMentionToken, splitSkillMention, splitSkillText } from '@tesselwick/shared/prompt-text/skill-mentions.ts'
import { appOfNode, isDictated, linkOfNode, promptSchema, textNodes } from './schema.ts'

/** The names that a skill can be called by, and the one that its chip keeps. */
export type NamedSkill = { id: string; aliases: readonly string[]; qualifiedName: string }

/** The document as text, in the form that drafts, messages and transcripts use. */
export function promptTextFromDoc(doc: Node): string {
  const lines: string[] = []
  doc.forEach((paragraph) => lines.push(lineText(paragraph)))
  return lines.join('\n')
}

export function promptDocFromText(text: string): Node {
  return docOf(text, (line) =>
    splitSkillMention(line).flatMap((segment) => (segment.kind === 'skill' ? skillNode(segment.name) : wordsAndApps(segment.text))),
  )
}

/** Like `promptDocFromText`, but also recognizes skills named with just a slash. */
export function promptDocFromPastedText(text: string, skills: readonly NamedSkill[]): Node {
  const ids = new Map(skills.flatMap(({ aliases, id, qualifiedName }) => [...aliases, qualifiedName].map((name) => [name, id] as const)))
  return docOf(text, (line) =>
    splitSkillText(line).flatMap((segment) => {
      if (segment.kind === 'text') return wordsAndApps(segment.text)
      if (segment.kind === 'skill') return skillNode(segment.name)
      const id = ids.get(segment.name)
      return id === undefined ? textNodes(skillMentionLabel(segment.name)) : skillNode(id)
    }),
  )
}

/** Splits a line into dictated, linked and plain text. */
function markedTextNodes(line: string): Node[] {
  return splitDictatedText(line).flatMap(({ dictated, text }) =>
    dictated ? textNodes(text, [promptSchema.mark('dictated')]) : linkedNodes(text),
  )
}

function linkedNodes(text: string): Node[] {
  return splitMarkdownLinks(text).flatMap((part) => {
    if (part.kind === 'text') return textNodes(part.text)
    if (isWebPage(part.href)) return textNodes(part.label, [promptSchema.mark('link', { href: part.href })])
    // This isn't one of our links, but one may begin further on: "[see](" before a linked word.
    return [...textNodes(part.written[0]), ...linkedNodes(part.written.slice(1))]
  })
}

const wordsAndApps = (text: string): Node[] =>
  splitAppMentions(text).flatMap((segment) =>
    segment.kind === 'app' ? promptSchema.node('app', segment.app) : markedTextNodes(segment.text),
  )

const skillNode = (name: string): Node => promptSchema.node('skill', { name })

const docOf = (text: string, nodesOf: (line: string) => Node[]): Node =>
  promptSchema.node(
    'doc',
    null,
    text.split('\n').map((line) => promptSchema.node('paragraph', null, nodesOf(line))),
  )

const written = new WeakMap<Node, string>()
/** Cached per line. */
function lineText(paragraph: Node): string {
  const known = written.get(paragraph)
  if (known !== undefined) return known
  let line = ''
  for (let index = 0; index < paragraph.childCount; index++) {
    const child = paragraph.child(index)
    const href = linkOfNode(child)
    if (href !== undefined) {
      let label = child.textContent
      // Keep a link in one piece even if only some of its words were dictated.
      while (index + 1 < paragraph.childCount && linkOfNode(paragraph.child(index + 1)) === href)
        label += paragraph.child(++index).textContent
      line += markdownLinkText(label, href)
    } else if (child.type === promptSchema.nodes.skill) line += skillMentionToken(String(child.attrs.name))
    else if (child.type === promptSchema.nodes.app) {
      const { name, slug } = appOfNode(child)
      line += appMentionToken(name, slug)
    } else {
      const text = child.text ?? ''
      line += isDictated(child) && text.trim() !== '' ? dictatedToken(text) : text
    }
  }
  written.set(paragraph, line)
  return line
}
