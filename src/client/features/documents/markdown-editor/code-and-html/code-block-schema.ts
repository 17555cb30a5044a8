import { codeBlockSchema } from '@milkdown/kit/preset/commonmark'
import { textblockTypeInputRule } from '@milkdown/kit/prose/inputrules'
import type { Node } from '@milkdown/kit/prose/model'
import { $inputRule } from '@milkdown/kit/utils'

/** The language of a block between double dollars. A fence can use it too. */
export const FORMULA_LANGUAGE = 'LaTeX'
export const isFormula = (language: string): boolean => language.toLowerCase() === 'latex'

/** A code block that keeps everything in the first line of its fence, and the label behind a formula. */
export const codeBlockWithInfo = codeBlockSchema.extendSchema((before) => (ctx) => {
  const plain = before(ctx)
  return {
    ...plain,
    attrs: { ...plain.attrs, info: { default: '', validate: 'string' }, label: { default: '', validate: 'string' } },
    parseDOM: [
      {
        tag: 'pre',
        preserveWhitespace: 'full',
        getAttrs: (pre) => ({ language: languageOfPre(pre), info: pre.dataset.info ?? '', label: pre.dataset.label ?? '' }),
      },
    ],
    toDOM: ({ attrs: { info, label, language } }) => [
      'pre',
      { 'data-language': language, 'data-info': info, 'data-label': label },
      ['code', 0],
    ],
    parseMarkdown: {
      match: ({ type }) => type === 'code' || type === 'math',
      runner(state, node, type) {
        const isMath = node.type === 'math'
        const { language, suffix } = splitLang(isMath ? FORMULA_LANGUAGE : ((node.lang as string | null) ?? ''))
        const info = infoOf(suffix, node.meta as string | null)
        state.openNode(type, { language: isFormula(language) ? FORMULA_LANGUAGE : language, info, label: node.label ?? '' })
        if (node.value) state.addText(node.value as string)
        state.closeNode()
      },
    },
    toMarkdown: {
      match: (node) => node.type.name === 'code_block',
      runner(state, node) {
        const { language, info } = codeOf(node)
        const { lang, meta } = fenceWords(language, info)
        // A formula between dollars has no place for a suffix of the language.
        if (node.attrs.label) state.addNode('html', undefined, `$$\n${node.textContent}\n$$ ${node.attrs.label}`)
        else if (isFormula(lang ?? '')) state.addNode('math', undefined, node.textContent, { meta })
        else state.addNode('code', undefined, node.textContent, { lang, meta })
      },
    },
  }
})

/** Typing three backticks, and possibly a language, starts a code block. The language can be any word, such as C++, and may have a suffix. */
export const typedFence = $inputRule((ctx) =>
  textblockTypeInputRule(/^```([^\s`]*)\s$/, codeBlockWithInfo.type(ctx), ([, word]) => {
    const { language, suffix } = splitLang(word)
    return { language, info: suffix }
  }),
)

const codeOf = ({ attrs }: Node): { language: string; info: string } => ({
  language: String(attrs.language ?? ''),
  info: String(attrs.info ?? ''),
})

/** Web pages name the language of their code in a class, as their highlighter wrote it. */
function languageOfPre(pre: HTMLElement): string {
  const named = pre.dataset.language ?? pre.dataset.lang
  if (named !== undefined) return named
  const classes = `${pre.className} ${pre.querySelector('code')?.className ?? ''} ${pre.parentElement?.className ?? ''}`
  return /(?:^|\s)(?:language|lang|highlight-source)-([\w+#.-]+)/.exec(classes)?.[1] ?? ''
}

/** Splits the first word of a fence into the language and a suffix that some programs add: `ts:src/a.ts`, `js{3-5}`. */
function splitLang(word: string): { language: string; suffix: string } {
  const [language] = /^[^:{}()[\],;=]*/.exec(word)!
  return { language, suffix: word.slice(language.length) }
}

/** Everything after a fence's language, as one text that can be written back unchanged. */
const infoOf = (suffix: string, meta: string | null | undefined): string => (meta ? `${suffix} ${meta}` : suffix)

/** The first line of a fence, as it is written to the file. */
function fenceWords(language: string, info: string): { lang: string | null; meta: string | null } {
  const blank = info.indexOf(' ')
  const suffix = blank < 0 ? info : info.slice(0, blank)
  return { lang: language + suffix || null, meta: blank < 0 ? null : info.slice(blank + 1) }
}
