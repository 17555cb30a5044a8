import type { Element } from 'hast'
import { textOfNode } from './text-of.ts'

type Fence = { code: string; language?: string; filename?: string }

/** The fence in a `pre` element. Undefined if it contains no code. */
export function readFence(pre: Element): Fence | undefined {
  const code = pre.children.find((child): child is Element => child.type === 'element' && child.tagName === 'code')
  if (!code) return undefined
  const classes = Array.isArray(code.properties.className) ? code.properties.className.map(String) : []
  const info = classes.find((name) => name.startsWith('language-'))?.slice('language-'.length) ?? ''
  const [, language, named] = /^([^:]*)(?::(.*))?$/s.exec(info)!
  const filename = fenceFilename(named || fenceMeta(code.properties.dataMeta))
  return { code: textOfNode(code).replace(/\n$/, ''), ...(language && { language }), ...(filename && { filename }) }
}

/** The file that the words after a fence's language name: `title="a.ts"`, `file=a.ts` or the bare name. */
function fenceMeta(meta: unknown): string | undefined {
  if (typeof meta !== 'string') return undefined
  const [, quoted, bare] = /\b(?:file|filename|path|title)\s*=\s*(?:["']([^"']+)["']|(\S+))/i.exec(meta) ?? []
  return quoted ?? bare ?? (/^[^\s={}]+\.[a-z\d]{1,8}$/i.test(meta.trim()) ? meta.trim() : undefined)
}

const fenceFilename = (name: string | undefined) => name?.trim().replace(/^\.\//, '') || undefined
