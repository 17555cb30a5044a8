import { LINK_ENDS } from '@tesselwick/shared/markdown/link-ends.ts'
import { editProse } from './edit-prose.ts'

// Each part has a limit, because unclosed brackets would otherwise be looked for through the whole text again and again.
const CODE = '(?<ticks>`+)(?!`)[^]{0,2000}?(?<!`)\\k<ticks>(?!`)'
const ADDRESS = String.raw`\]\((?:\\.|[^()\\\n]){0,2000}\)|https?:[^\s${LINK_ENDS}]+`
const IN_DOLLARS = String.raw`\$\$[^]{0,5000}?\$\$`
/** A formula with lines of its own. */
const BLOCK = String.raw`^(?<indent>[ \t>]*)\\\[(?<block>(?:(?!\\\]|\$\$)[^]){1,5000})\\\][ \t]*$`
const IN_TEXT = String.raw`(?<!\\)\\\((?<inText>(?:(?!\\\)|\$\$).){1,1000})\\\)(?=(?<next>\\\()?)`
const END = '(?![^])'
/** The beginning of a formula whose end hasn't arrived, unless it is in a code span. */
const BEGUN = String.raw`\`+[^\`\n]*${END}|(?<begun>^[ \t>]*\\\[[^]{0,2000}${END}|(?<!\\)\\(?:\(.{0,1000})?${END})`

const FORMULA = new RegExp([CODE, ADDRESS, IN_DOLLARS, BLOCK, IN_TEXT].join('|'), 'gm')
const ARRIVING_FORMULA = new RegExp([FORMULA.source, BEGUN].join('|'), 'gm')

type Found = { begun?: string; block?: string; inText?: string; indent?: string; next?: string }

/**
 * Many models write formulas as `\(…\)` and `\[…\]`, which Markdown reads as brackets. This puts them between double dollars instead. While
 * the text is still arriving, a formula is left out until it is complete.
 */
export function dollarFormulas(markdown: string, isArriving = false): string {
  if (!/\\(?:[([]|$)/.test(markdown)) return markdown
  return editProse(markdown, (prose) =>
    prose.replace(isArriving && markdown.endsWith(prose) ? ARRIVING_FORMULA : FORMULA, (whole, ...rest) => {
      const { begun, block, inText, indent = '', next } = rest.at(-1) as Found
      if (begun !== undefined) return ''
      if (inText?.trim()) return `$$${inText.trim()}$$${next === undefined ? '' : ' '}`
      return block?.trim() ? blockInDollars(block, indent) : whole
    }),
  )
}

/** The dollars are on lines of their own, with what makes them part of the same quote or list item. */
function blockInDollars(formula: string, indent: string): string {
  const [first, ...more] = formula.trimEnd().split('\n')
  const lines = [...(first.trim() ? [indent + first.trim()] : []), ...more]
  if (/^[ \t>]*$/.test(lines.at(-1) ?? '')) lines.pop()
  return [`${indent}$$`, ...lines, `${indent}$$`].join('\n')
}
