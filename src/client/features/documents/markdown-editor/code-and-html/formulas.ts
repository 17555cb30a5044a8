import { schemaCtx } from '@milkdown/kit/core'
import type { NodeView } from '@milkdown/kit/prose/view'
import { InputRule, textblockTypeInputRule } from '@milkdown/kit/prose/inputrules'
import { $inputRule, $nodeSchema, $remark, $view } from '@milkdown/kit/utils'
import remarkMath from 'remark-math'
import { DOUBLE_DOLLARS, labelledFormulas } from '../../../../common/markdown/pipeline/formula-syntax.ts'
import { FORMULA_LANGUAGE } from './code-block-schema.ts'
import { editInlineSource } from './edit-source.ts'
import { typeset } from './typeset.ts'

const mathSyntax = [$remark('remarkMath', () => remarkMath, DOUBLE_DOLLARS), $remark('labelledFormulas', () => labelledFormulas)].flat()

const inlineFormula = $nodeSchema('math_inline', () => ({
  group: 'inline',
  inline: true,
  atom: true,
  attrs: { value: { default: '', validate: 'string' } },
  parseDOM: [
    {
      tag: 'span[data-type="math_inline"]',
      getAttrs: ({ dataset, textContent }) => ({ value: dataset.value ?? textContent.slice(2, -2) }),
    },
  ],
  toDOM: ({ attrs: { value } }) => ['span', { 'data-type': 'math_inline', 'data-value': value }, `$$${value}$$`],
  parseMarkdown: {
    match: ({ type }) => type === 'inlineMath',
    runner: (state, node, type) => void state.addNode(type, { value: String(node.value) }),
  },
  toMarkdown: {
    match: ({ type }) => type.name === 'math_inline',
    runner: (state, node) => void state.addNode('inlineMath', undefined, String(node.attrs.value)),
  },
}))

const inlineFormulaView = $view(inlineFormula.node, () => (node, view, getPos): NodeView => {
  const dom = document.createElement('span')
  dom.className = 'md-formula'
  const draw = (value: string) => {
    dom.textContent = value
    dom.title = value
    typeset(value, false, (markup) => (dom.innerHTML = markup))
  }
  draw(node.attrs.value)
  dom.addEventListener('click', () => {
    const pos = getPos()
    if (pos !== undefined) editInlineSource(view, pos, dom, 'Formula')
  })
  return { dom, update: () => false, ignoreMutation: () => true }
})

/** Typing the closing dollars turns the text since the opening ones into a formula. “$$–$$” is a range of prices. */
const typedFormula = $inputRule(
  (ctx) =>
    new InputRule(/(?<!\$)\$\$(?=[^$]*[\p{L}\p{N}])([^\s$](?:[^$]*[^\s$])?)\$\$$/u, (state, match, from, to) =>
      state.tr.replaceWith(from, to, inlineFormula.type(ctx).create({ value: match[1] })),
    ),
)

/** Two dollars alone on a line start a formula block. */
const typedFormulaBlock = $inputRule((ctx) =>
  textblockTypeInputRule(/^\$\$\n$/, ctx.get(schemaCtx).nodes.code_block, () => ({ language: FORMULA_LANGUAGE })),
)

export const formulas = [mathSyntax, inlineFormula, inlineFormulaView, typedFormula, typedFormulaBlock].flat()
