import type { Link, Nodes, Root } from 'mdast'
import { gfmFromMarkdown } from 'mdast-util-gfm'
import { gfm } from 'micromark-extension-gfm'
import { gfmAutolinkLiteral } from 'micromark-extension-gfm-autolink-literal'
import remarkCjkFriendly from 'remark-cjk-friendly/parseOnly'
import remarkCjkFriendlyStrikethrough from 'remark-cjk-friendly-gfm-strikethrough/parseOnly'
import type { PluggableList, Processor } from 'unified'
import { numberItems } from './item-numbers.ts'
import { LINK_ENDS } from './link-ends.ts'

/** A single tilde is a letter like any other, as in “~20 or ~30”. */
export const GFM = { singleTilde: false }

/** The plugins for the syntax in which all Markdown is read. */
export const MARKDOWN_SYNTAX: PluggableList = [readGfm, beyondGfm]

/** `remark-gfm` also writes Markdown, and the code for that would delay each window’s start. */
function readGfm(this: Processor): void {
  extend(this, gfm(GFM), gfmFromMarkdown())
}

/**
 * Reads bold words next to Chinese, Japanese and Korean signs, ends bare links before `LINK_ENDS`, and keeps the numbers of items. It must
 * come after GFM.
 */
export function beyondGfm(this: Processor): void {
  remarkCjkFriendly.call(this)
  remarkCjkFriendlyStrikethrough.call(this, GFM)
  extend(this, LINK_SYNTAX, { exit: { listItemValue: readNumber }, transforms: [settle] })
}

function extend(processor: Processor, syntax: object, reading: object): void {
  const data = processor.data() as { micromarkExtensions?: object[]; fromMarkdownExtensions?: object[] }
  data.micromarkExtensions = [...(data.micromarkExtensions ?? []), syntax]
  data.fromMarkdownExtensions = [...(data.fromMarkdownExtensions ?? []), reading]
}

type Syntax = ReturnType<typeof gfmAutolinkLiteral>
type Construct = Extract<NonNullable<Syntax['text']>[string], { tokenize: unknown }>
type Effects = Parameters<Construct['tokenize']>[0]
type State = Parameters<Construct['tokenize']>[1]
type Code = Parameters<State>[0]

const SIGN = new RegExp(`[${LINK_ENDS}]`)
const isSign = (code: Code) => code !== null && code > 127 && SIGN.test(String.fromCharCode(code))

const gfmLinks = gfmAutolinkLiteral().text ?? {}
/** GFM's own links, by the letters with which they begin. */
const links = ['H', 'h', 'W', 'w'].flatMap((letter) => {
  const code = letter.charCodeAt(0)
  return [gfmLinks[code]].flat().flatMap((link) => (link && link.name !== 'emailAutolink' ? { code, link } : []))
})
const LINK_SYNTAX: Syntax = {
  disable: { null: [...new Set(links.flatMap(({ link }) => link.name ?? []))] },
  text: Object.fromEntries(links.map(({ code, link }) => [code, endingLink(link)])),
}

/** A mail address may begin with the same letters, and is tried first. */
function endingLink(link: Construct): Construct {
  return {
    ...link,
    name: `ending-${link.name}`,
    add: 'after',
    tokenize(effects, ok, nok) {
      return link.tokenize.call(this, withEndingParts(effects), ok, nok)
    },
  }
}

const withEndingParts = (effects: Effects): Effects => ({
  ...effects,
  attempt: (part, ok, nok) => effects.attempt(endingPart(part as Construct), ok, nok),
  check: (part, ok, nok) => effects.check(endingPart(part as Construct), ok, nok),
})

/** Lets a part of a link, such as its host or path, see the end of the text where there is a sign. */
function endingPart(part: Construct): Construct {
  return {
    ...part,
    tokenize(effects, ok, nok) {
      let isInside = true
      let given: Code = null
      const leave = (state: State) => () => {
        isInside = false
        return state(given)
      }
      const within = (state: State): State => {
        const isOwn = !ending.has(state)
        const step: State = (code) => {
          given = code
          const next = state(isOwn && isSign(code) ? null : code)
          if (next === state) return step
          return next && isInside ? within(next) : next
        }
        ending.add(step)
        return step
      }
      return within(part.tokenize.call(this, withEndingParts(effects), leave(ok), leave(nok)))
    },
  }
}
/** The states of such parts, which may contain each other. Only the innermost one sees the end. */
const ending = new WeakSet<State>()

type Compiler = { stack: Nodes[]; sliceSerialize: (token: object) => string }

function readNumber(this: Compiler, token: object): void {
  const item = this.stack.at(-1)
  if (item?.type === 'listItem') item.number = Number(this.sliceSerialize(token))
}

/** What can only be told once everything is read. */
function settle(node: Root | Nodes): void {
  if (!('children' in node)) return
  if (node.type === 'list') numberItems(node.children)
  for (const [index, child] of node.children.entries()) {
    const rest = child.type === 'link' && !child.position ? cutLink(child) : ''
    if (rest) (node.children as Nodes[]).splice(index + 1, 0, { type: 'text', value: rest })
    settle(child)
  }
}

/** GFM finds some links only now, such as those after an open bracket. These have no position, and swallow the words after such a sign. */
function cutLink(link: Link): string {
  const [words] = link.children
  const end = words?.type === 'text' ? words.value.search(SIGN) : -1
  if (words?.type !== 'text' || end < 0) return ''
  const rest = words.value.slice(end)
  words.value = words.value.slice(0, end)
  link.url = link.url.slice(0, -rest.length)
  return rest
}
