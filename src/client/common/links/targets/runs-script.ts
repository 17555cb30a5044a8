const REFUSED: ReadonlySet<string> = new Set(['javascript', 'vbscript', 'data', 'blob', 'filesystem'])

/** Returns the scheme of an address in lower case, as a browser would read it. Undefined for relative addresses and Windows drives. */
export function schemeOf(address: string): string | undefined {
  // Browsers ignore these characters, so "java\nscript:" would run.
  const read = address.replace(/[\t\n\r]/g, '').replace(/^[\0-\x20]+/, '')
  return /^([a-z][a-z\d+.-]+):/i.exec(read)?.[1].toLowerCase()
}

/**
 * Whether an address contains its own script or content. That would run as part of the open document, on behalf of whoever wrote the link.
 * So such addresses are never opened, wherever they come from.
 */
export function runsScript(address: string): boolean {
  const scheme = schemeOf(address)
  return scheme !== undefined && REFUSED.has(scheme)
}
