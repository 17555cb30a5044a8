import { APP_PROTOCOL } from '../../../../shared/app-files.ts'
import { defaultSchema, type Options } from 'rehype-sanitize'

const { attributes, protocols, tagNames } = defaultSchema

/**
 * The elements and attributes allowed in a text. Extends the sanitizer's own list with links into the app and to files, embedded pictures,
 * which the picture policy checks, and the classes of formulas. `img` is the only way to show a picture, because the policy doesn't check
 * `srcset`.
 */
export const sanitizeSchema: Options = {
  ...defaultSchema,
  attributes: {
    ...attributes,
    code: [['className', /^language-./, 'math-inline', 'math-display'], 'dataMeta'],
  },
  protocols: {
    ...protocols,
    href: [...protocols!.href!, 'file', 'workspace', APP_PROTOCOL, `${APP_PROTOCOL}-dev`],
    src: [...protocols!.src!, 'data', 'workspace'],
  },
  tagNames: tagNames!.filter((name) => name !== 'picture' && name !== 'source'),
}
