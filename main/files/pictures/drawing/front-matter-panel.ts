import { isRecord } from '@tesselwick/shared/is-record.ts'
import { parse } from 'yaml'
import { escapeText, plainCode } from './sheet.ts'

/** The keys whose value names a document, in the order files use them. */
const TITLE_KEYS = ['title', 'name'] as const

/** Front matter as a window first shows it: folded to one line that names the file. */
export function frontMatterPanel(fm: string): string {
  const source = fm.replace(/^\uFEFF?---.*\n/, '').replace(/(?:^|\n)---[ \t]*(?:\r?\n)?$/, '')
  if (!source.trim()) return ''
  const read = readYaml(source)
  if (read === null) return ''
  if (!isRecord(read)) return plainCode(source)
  const count = Object.keys(read).length
  const words = count === 1 ? '1 property' : `${count} properties`
  const title = escapeText(frontMatterTitle(read) ?? 'Properties')
  return `<div class="front-matter"><span class="caret"></span><span class="title">${title}</span><span class="count">${words}</span></div>`
}

export function frontMatterTitle(read: Record<string, unknown>): string | undefined {
  const titles = TITLE_KEYS.map((key) => read[key])
  return titles.find((title): title is string => typeof title === 'string' && title.trim() !== '')
}

function readYaml(source: string): unknown {
  try {
    return parse(source, { logLevel: 'silent' })
  } catch {
    // Shown as it is written.
    return source
  }
}
