import type { Node } from '@milkdown/kit/prose/model'

const NAMES: Partial<Record<string, string>> = {
  blockquote: 'Quote',
  bullet_list: 'List',
  code_block: 'Code',
  heading: 'Heading',
  hr: 'Line',
  html: 'HTML',
  ordered_list: 'List',
  paragraph: 'Paragraph',
  table: 'Table',
}

/** What a person calls a block of the document. */
export const blockName = ({ type }: Node): string | undefined => NAMES[type.name]
