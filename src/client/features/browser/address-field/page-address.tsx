import { withoutEscapes } from '../../../common/links/page-address.ts'
import { splitUrl } from './split-url.ts'

/** A page's address, shown while its field isn't being edited. */
export function PageAddress({ url }: { url: string }) {
  const { host, rest } = splitUrl(url)
  // An address without a host is shown in full.
  if (!host) return <span className="truncate px-2">{url}</span>
  return (
    <span className="truncate px-2" dir="ltr">
      <span className={rest ? 'text-muted-foreground' : undefined}>{host}</span>
      {withoutEscapes(rest)}
    </span>
  )
}
