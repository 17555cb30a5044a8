import { getComputerFileUrl, getComputerThumbnailUrl, isShownAsThumbnail } from '../../../../../shared/app-files.ts'
import { hostPathOfHref } from '../../../../common/links/targets/open-target.ts'

/**
 * The address that a document's picture is loaded from, which is on this computer or in the text itself. Returns "" for anything else, and
 * then its alternative text is shown.
 */
export function resolveImageSrc(address: string, folder: string): string {
  if (!address) return ''
  if (/^data:image\//i.test(address)) return address
  const isWindowsDrive = /^[a-z]:[\\/]/i.test(address)
  if (/^[/\\]{2}/.test(address) || (!isWindowsDrive && /^(?!file:)[a-z][a-z\d+.-]*:/i.test(address))) return ''
  const hostPath = hostPathOfHref(address, folder)
  if (hostPath === undefined) return ''
  return isShownAsThumbnail(hostPath) ? getComputerThumbnailUrl({ hostPath, size: 4096, theme: 'light' }) : getComputerFileUrl({ hostPath })
}
