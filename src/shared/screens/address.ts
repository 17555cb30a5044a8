/** Splits an address into its parts. Returns undefined if it is invalid. */
export function readHref(href: string): { pathname: string; segments: string[]; search: URLSearchParams } | undefined {
  const url = URL.parse(href, 'https://window')
  if (!url) return undefined
  const segments = url.pathname.split('/').filter(Boolean).map(decodedSegment)
  return { pathname: url.pathname, segments, search: url.searchParams }
}

/** Returns the decoded parameters of a path that matches a template, or undefined. With `under`, also accepts longer paths. */
export function matchPath(template: string, pathname: string, { under = false } = {}): Record<string, string> | undefined {
  const wanted = template.split('/').filter(Boolean)
  const given = pathname.split('/').filter(Boolean)
  if (under ? given.length < wanted.length : given.length !== wanted.length) return undefined
  const parameters: Record<string, string> = {}
  for (const [index, segment] of wanted.entries()) {
    if (segment.startsWith('$')) parameters[segment.slice(1)] = decodedSegment(given[index])
    else if (segment !== given[index]) return undefined
  }
  return parameters
}

/** Fills in a template's parameters. */
export function pathOf(template: string, parameters: Record<string, string> = {}): string {
  return template.replace(/\$(\w+)/g, (_, name: string) => encodeURIComponent(parameters[name] ?? ''))
}

export function withSearch(path: string, values: Record<string, string | undefined>): string {
  const search = new URLSearchParams(Object.entries(values).filter((entry): entry is [string, string] => entry[1] !== undefined))
  return search.size ? `${path}?${search}` : path
}

/** Decodes a part of an address's path. Returns a text that can't be decoded as it is. */
export function decodedSegment(segment: string): string {
  try {
    return decodeURIComponent(segment)
  } catch {
    // Somebody typed the address by hand, with a bare "%", so use the text as it is.
    return segment
  }
}
