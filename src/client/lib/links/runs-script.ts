const REFUSED: ReadonlySet<string> = new Set(['javascript', 'vbscript', 'data', 'blob', 'filesystem'])

/** The scheme of an address as a browser would read it, in lower case; nothing for a relative one or a Windows drive. */
export function schemeOf(address: string): string | undefined {
  // Browsers leave these out before they read: "java\nscript:" runs.
  const read = address.replace(/[\t\n\r]/g, '').replace(/^[\0-\x20]+/, '')
  return /^([a-z][a-z\d+.-]+):/i.exec(read)?.[1].toLowerCase()
}

/**
 * Whether an address brings its own script or content. Whoever wrote the document or page with the link would have it run as part of
 * what is open, so it opens nothing, wherever it comes from.
 */
export function runsScript(address: string): boolean {
  const scheme = schemeOf(address)
  return scheme !== undefined && REFUSED.has(scheme)
}
