/** Matches what can open or close a formula, and what can hide one: fences, inline code, escapes and the end of a paragraph. */
const MARKS = /^[ \t]*(?:`{3,}|~{3,})|`+|\\\\[()[\]]|\\(?:begin|end)\{[a-z]+\*?\}|\\[^]|\$\$?|\n[ \t]*(?=\n)/gm
const ENDS: Readonly<Record<string, string>> = { $: '$', $$: '$$', '\\\\(': '\\\\)', '\\\\[': '\\\\]' }

type Opened = { kind: 'code' | 'fence' | 'math'; end: string; at: number; from: number }

/**
 * Rewrites a notebook's TeX formulas, such as `$x$`, for the app's Markdown. That accepts formulas only between double dollars, so that it
 * never takes a sum of money for one.
 */
export function withAppFormulas(source: string): string {
  if (!/\$|\\\\[([]|\\begin\{/.test(source)) return source
  let written = ''
  let done = 0
  let opened: Opened | undefined
  for (const { 0: mark, index } of source.matchAll(MARKS)) {
    const next = index + mark.length
    const fence = index === 0 || source[index - 1] === '\n' ? /^[ \t]*(`{3,}|~{3,})$/.exec(mark)?.[1] : undefined
    if (opened?.kind === 'fence') {
      if (fence?.startsWith(opened.end)) opened = undefined
    } else if (mark.startsWith('\n')) opened = undefined
    else if (opened && mark === opened.end && !(mark === '$' && /\d/.test(source[next] ?? ''))) {
      if (opened.kind === 'math') {
        const isWhole = opened.end.startsWith('\\end')
        const tex = source.slice(isWhole ? opened.at : opened.from, isWhole ? next : index)
        const isDisplay = !(mark === '$' || mark === '\\\\)')
        if (tex.trim()) {
          written += source.slice(done, opened.at) + (isDisplay ? displayed(tex, source, opened.at, next) : inLine(tex))
          done = next
        }
      }
      opened = undefined
    } else if (!opened || (opened.end === '$' && mark === '$'))
      opened = fence ? { kind: 'fence', end: fence, at: index, from: next } : openedBy(mark, index, next)
  }
  return written + source.slice(done)
}

function openedBy(mark: string, at: number, from: number): Opened | undefined {
  if (mark.startsWith('`')) return { kind: 'code', end: mark, at, from }
  if (mark.startsWith('\\begin')) return { kind: 'math', end: mark.replace('begin', 'end'), at, from }
  const end = ENDS[mark]
  return end === undefined ? undefined : { kind: 'math', end, at, from }
}

const inLine = (tex: string): string => `$$${tex.replace(/\s+/g, ' ').trim()}$$`

/** A formula on lines of its own is centred. One within a sentence stays inline. */
function displayed(tex: string, source: string, at: number, next: number): string {
  const before = source.slice(source.lastIndexOf('\n', at - 1) + 1, at)
  const after = source.slice(next, (source.indexOf('\n', next) + 1 || source.length + 1) - 1)
  if (after.trim() || !/^[\s>]*(?:[-*+]|\d+[.)])?\s*$/.test(before)) return inLine(tex)
  const indent = before.replace(/[^\s>]/g, ' ')
  return `$$\n${indent}${tex.trim()}\n${indent}$$`
}
