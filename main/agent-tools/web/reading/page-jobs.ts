import { highlightedCodeBlock, strikethrough, taskListItems } from '@joplin/turndown-plugin-gfm'
import TurndownService from 'turndown'
import { tables } from './tables.ts'

const service = new TurndownService({ bulletListMarker: '-', codeBlockStyle: 'fenced', emDelimiter: '*', headingStyle: 'atx', hr: '---' })
service.use([highlightedCodeBlock, strikethrough, tables, taskListItems])
// What a reader never sees, and pictures that came along as text.
service.remove(['script', 'style', 'title', 'noscript', 'template', 'iframe', 'canvas', 'svg' as keyof HTMLElementTagNameMap])
service.addRule('pictures in the page itself', {
  filter: (node) => node.nodeName === 'IMG' && (node.getAttribute('src') ?? '').startsWith('data:'),
  replacement: (_, node) => (node as HTMLElement).getAttribute('alt') ?? '',
})

/** Run in a process of their own: strangers write pages, also such as take all memory to read. */
export const PAGE_JOBS = {
  markdown: async (html: string): Promise<string> => service.turndown(html).trim(),
}
