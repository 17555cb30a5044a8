import { splitUrl } from './split-url.ts'

/** A page's address while nobody writes in its field. */
export function PageAddress({ url }: { url: string }) {
  const { host, rest } = splitUrl(url)
  // A page without a site is named by its whole address.
  if (!host) return <span className="truncate px-2">{url}</span>
  return (
    <span className="truncate px-2" dir="ltr">
      <span className={rest ? 'text-muted-foreground' : undefined}>{host}</span>
      {rest}
    </span>
  )
}
