import { hostPathOfFileUrl } from '@tesselwick/shared/file-urls.ts'
import { getComputerFileUrl } from '../../../../../shared/app-files.ts'
import { chatFilePathFromImageSrc } from '../../../../common/markdown/image-policy.ts'
import { formulaMarkup } from '../../../../common/markdown/pipeline/formula-markup.ts'
import { escapedHtml } from '../../../../kit/tools/clipboard-forms.ts'
import { formsOfParts, type SelectedPart } from './selected-turns.ts'

type AskHostPaths = (paths: string[]) => Promise<Readonly<Record<string, string | null>>>

/** Parts of a chat for paper: with formulas and pictures, and with the person's own messages set apart. */
export async function htmlOfParts(parts: readonly SelectedPart[], askHostPaths: AskHostPaths): Promise<string> {
  const asked = parts.map((part) => ('isAsked' in part && part.text ? { ...part, html: `<blockquote>${part.html}</blockquote>` } : part))
  const paths = new Set<string>()
  const note = (address: string) => {
    const path = chatFilePathFromImageSrc(address)
    if (path !== undefined) paths.add(path)
    return pictureIn({}, address)
  }
  const { html } = await formsOfParts(asked, { formulaMarkup, pictureAt: note })
  if (!paths.size) return withOwnAddresses(html)
  const places = await askHostPaths([...paths])
  return withOwnAddresses((await formsOfParts(asked, { formulaMarkup, pictureAt: (address) => pictureIn(places, address) })).html)
}

/** As on the screen, nothing is loaded from other computers. */
function pictureIn(places: Readonly<Record<string, string | null>>, address: string): string {
  const hostPath = places[chatFilePathFromImageSrc(address) ?? '']
  return hostPath ? getComputerFileUrl({ hostPath }) : /^data:image/i.test(address) ? address : ''
}

/** What is copied from the screen names its pictures' files, which only the app's own addresses can load. */
const withOwnAddresses = (html: string) =>
  html.replace(/(?<=<img[^>]* src=")file:[^"]*/g, (address) => {
    const hostPath = hostPathOfFileUrl(address.replaceAll('&#38;', '&'))
    return hostPath === undefined ? '' : escapedHtml(getComputerFileUrl({ hostPath }))
  })
