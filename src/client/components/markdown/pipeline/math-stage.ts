import 'katex/dist/katex.min.css'
import rehypeKatex from 'rehype-katex'
import remarkMath from 'remark-math'
import type { PluggableList } from 'unified'

/** Formulas stand between double dollars: a single one is money far more often. What does not read as a formula stays quiet text. */
export const mathStage: { syntax: PluggableList; tree: PluggableList } = {
  syntax: [[remarkMath, { singleDollarTextMath: false }]],
  tree: [[rehypeKatex, { errorColor: 'currentColor', strict: 'ignore' }]],
}
