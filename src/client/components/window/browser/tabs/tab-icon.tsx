import { Globe } from 'lucide-react'
import { Favicon } from '../../../links/site-icon.tsx'

/** The mark of a page's tab: its site's icon. */
export const TabIcon = ({ url }: { url: string | undefined }) =>
  /^https?:/i.test(url ?? '') && url !== undefined ? <Favicon className="size-4 border-0" hasTooltip={false} url={url} /> : <Globe />
