import { Schema, type Mark, type Node } from '@milkdown/kit/prose/model'
import type { AppMention } from '@tesselwick/shared/prompt-text/app-mentions.ts'
import { isWebPage } from '@tesselwick/shared/prompt-text/links.ts'

/**
 * What a person writes to an agent: one paragraph a line, with chips for skills and apps among the words. The `data-prompt-`
 * attributes are how a copy of such a document is known again when it is pasted; any page can write them.
 */
export const promptSchema = new Schema({
  nodes: {
    doc: { content: 'paragraph+' },
    paragraph: {
      content: 'inline*',
      parseDOM: [{ tag: 'p' }],
      toDOM: () => ['p', { 'data-prompt-line': '' }, 0],
    },
    text: { group: 'inline' },
    skill: {
      group: 'inline',
      inline: true,
      // An arrow passes it and a click lands beside it: were it selected, the next letter would take its place.
      selectable: false,
      attrs: { name: { validate: 'string' } },
      parseDOM: [{ tag: 'span[data-prompt-skill]', getAttrs: (element) => ({ name: element.getAttribute('data-prompt-skill') }) }],
      toDOM: ({ attrs }) => ['span', { 'data-prompt-skill': attrs.name }, `/${attrs.name}`],
      leafText: ({ attrs }) => `/${attrs.name}`,
    },
    app: {
      group: 'inline',
      inline: true,
      selectable: false,
      attrs: { name: { validate: 'string' }, slug: { validate: 'string' } },
      parseDOM: [
        {
          tag: 'span[data-prompt-app]',
          getAttrs: (element) => ({ name: element.textContent, slug: element.getAttribute('data-prompt-app') }),
        },
      ],
      toDOM: ({ attrs }) => ['span', { 'data-prompt-app': attrs.slug }, attrs.name],
      leafText: ({ attrs }) => attrs.name,
    },
  },
  marks: {
    // What is typed behind dictated or linked words is neither.
    dictated: {
      inclusive: false,
      parseDOM: [{ tag: 'span[data-prompt-dictated]' }],
      toDOM: () => ['span', { 'data-prompt-dictated': '' }, 0],
    },
    link: {
      inclusive: false,
      attrs: { href: { validate: 'string' } },
      parseDOM: [
        {
          tag: 'a[href]',
          getAttrs: (element) => {
            const href = element.getAttribute('href') ?? ''
            return isWebPage(href) && { href }
          },
        },
      ],
      toDOM: ({ attrs }) => ['a', { href: attrs.href }, 0],
    },
  },
})

/** Where linked words lead, or nothing for any other node. */
export const linkOfNode = (node: Node): string | undefined =>
  node.marks.find(({ type }) => type === promptSchema.marks.link)?.attrs.href as string | undefined

export const appOfNode = ({ attrs }: Node): AppMention => ({ name: String(attrs.name), slug: String(attrs.slug) })

export const isDictated = (node: Node): boolean => promptSchema.marks.dictated.isInSet(node.marks) !== undefined

/** A run of words as nodes: none for an empty run, which the framework does not take. */
export const textNodes = (text: string, marks?: readonly Mark[]): Node[] => (text === '' ? [] : [promptSchema.text(text, marks)])
