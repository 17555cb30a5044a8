import { Schema, type Mark, type Node } from '@milkdown/kit/prose/model'
import type { AppMention } from '@tesselwick/shared/prompt-text/app-mentions.ts'
import { isWebPage } from '@tesselwick/shared/prompt-text/links.ts'

/**
 * The document of a prompt: a paragraph for each line, with chips for skills and apps in the text. The `data-prompt-` attributes identify a
 * copied prompt when it is pasted, but any web page can write them too.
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
      // Arrow keys pass the chip and clicks land next to it. If it could be selected, the next letter would replace it.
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
    // Text typed after dictated or linked words is neither.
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

/** The address that linked text leads to. Undefined for any other node. */
export const linkOfNode = (node: Node): string | undefined =>
  node.marks.find(({ type }) => type === promptSchema.marks.link)?.attrs.href as string | undefined

export const appOfNode = ({ attrs }: Node): AppMention => ({ name: String(attrs.name), slug: String(attrs.slug) })

export const isDictated = (node: Node): boolean => promptSchema.marks.dictated.isInSet(node.marks) !== undefined

/** Turns text into nodes. Returns none for empty text, because the framework allows no empty text node. */
export const textNodes = (text: string, marks?: readonly Mark[]): Node[] => (text === '' ? [] : [promptSchema.text(text, marks)])
