import { linkSchema } from '@milkdown/kit/preset/commonmark'
import { runsScript } from '../../../lib/links/runs-script.ts'

/** Links keep the addresses of places in the app, also through the clipboard; only what would run is left out. */
export const linkToAnything = linkSchema.extendSchema((before) => (ctx) => ({
  ...before(ctx),
  toDOM: ({ attrs: { href, title } }) => ['a', { href: runsScript(String(href)) ? '' : String(href), ...(title && { title }) }],
}))
