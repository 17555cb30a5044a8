import { highlightedCodeBlock, strikethrough, taskListItems } from '@joplin/turndown-plugin-gfm'
import TurndownService from 'turndown'
import { tables } from './tables.ts'

const service = new TurndownService({ bulletListMarker: '-', codeBlockStyle: 'fenced', emDelimiter: '*', headingStyle: 'atx', hr: '---' })
service.use([highlightedCodeBlock, strikethrough, tables, taskListItems])
// Drops what a reader never sees, and pictures embedded as text.
service.remove(['script', 'style', 'title', 'noscript', 'template', 'iframe', 'canvas', 'svg' as keyof HTMLElementTagNameMap])
service.addRule('pictures in the page itself', {
  filter: (node) => node.nodeName === 'IMG' && (node.getAttribute('src') ?? '').startsWith('data:'),
  replacement: (_, node) => (node as HTMLElement).getAttribute('alt') ?? '',
})

// Documentation often has an empty element before the code, which the usual rule for code blocks misses.
service.addRule('code behind an empty element', {
  filter: (node) => node.nodeName === 'PRE' && node.firstChild?.nodeName !== 'CODE' && codeAloneIn(node) !== undefined,
  replacement(_, node) {
    const code = codeAloneIn(node as HTMLElement) ?? ''
    const longest = (code.match(/`+/g) ?? []).reduce((length, run) => Math.max(length, run.length), 2)
    const fence = '`'.repeat(longest + 1)
    return `\n\n${fence}\n${code.replace(/\n$/, '')}\n${fence}\n\n`
  },
})

function codeAloneIn(pre: HTMLElement): string | undefined {
  const code = pre.querySelector('code')?.textContent
  return code && code.trim() === pre.textContent.trim() ? code : undefined
}

/** These jobs run in a process of their own, because a stranger's page may take all the memory there is to parse. */
export const PAGE_JOBS = {
  markdown: async (html: string): Promise<string> => service.turndown(html).trim(),
}
