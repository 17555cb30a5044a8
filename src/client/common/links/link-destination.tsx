type DestinationParts = { scheme: string; credentials: string; authority: string; tail: string }

/** Splits an address into the parts that a reader checks, in order. */
export function destinationParts(url: string): DestinationParts {
  const [, scheme = '', rest = url] = /^([a-z][a-z\d+.-]*:(?:\/\/)?)([^]*)$/i.exec(url) ?? []
  const [host] = /^[^/?#\\]*/.exec(rest)!
  const at = scheme.endsWith('//') ? host.lastIndexOf('@') + 1 : 0
  return { scheme, credentials: host.slice(0, at), authority: host.slice(at), tail: rest.slice(host.length) }
}

/** Only the host is shown at full strength. Whoever wrote the link chose everything else, and may have put a trusted name before an "@". */
export function LinkDestination({ url }: { url: string }) {
  const { authority, credentials, scheme, tail } = destinationParts(url)
  return (
    <p className="text-left break-all">
      <span className="opacity-60">
        {scheme}
        {credentials}
      </span>
      {authority}
      <span className="opacity-60">{tail}</span>
    </p>
  )
}
