import { hostPathOfFileUrl } from '@tesselwick/shared/file-urls.ts'
import { folderOf, nameOf } from '../../../shared/host-path.ts'
import { PathWords } from '../files/trail/path-words.tsx'
import { shownAddress } from '../links/page-address.ts'

/** What a page without a title is called in a list: its address, or the name of its file on this computer. */
export function nameOfPage(url: string): string {
  const path = hostPathOfFileUrl(url)
  return path === undefined ? shownAddress(url) : nameOf(path)
}

/** Where a page is, in a list that already shows its name. A page on this computer is where its file is. */
export function PagePlace({ isNamed, url }: { isNamed: boolean; url: string }) {
  const path = hostPathOfFileUrl(url)
  if (path !== undefined) return <PathWords path={folderOf(path)} />
  return isNamed && shownAddress(url)
}
