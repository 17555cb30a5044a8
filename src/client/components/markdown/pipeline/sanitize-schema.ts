import { APP_PROTOCOL } from '../../../../shared/app-files.ts'
import { defaultSchema, type Options } from 'rehype-sanitize'

const { attributes, protocols, tagNames } = defaultSchema

/**
 * What text may draw: the sanitiser's own allow-list, with links into the app and to files, embedded pictures (the picture policy
 * judges them), the marks of formulas, and `img` as the only shape of a picture, since no policy reads a `srcset`.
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
