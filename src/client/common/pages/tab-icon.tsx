import { hostPathOfFileUrl } from '@tesselwick/shared/file-urls.ts'
import { Globe } from 'lucide-react'
import { FileTypeIcon } from '../file-visuals/file-type-icon.tsx'
import { Favicon } from '../links/site-icon.tsx'

/** The icon of a page's tab: that of its site, or of the file it shows. */
export function TabIcon({ url = '' }: { url: string | undefined }) {
  if (/^https?:/i.test(url)) return <Favicon className="size-4 border-0" hasTooltip={false} url={url} />
  const file = hostPathOfFileUrl(url)
  return file === undefined ? <Globe /> : <FileTypeIcon fileName={file} />
}
