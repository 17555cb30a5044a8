const REFUSED_PACKAGE_FILE = /Cannot read package config "?(.*?package\.json)"?: .*?(?:operation not permitted|permission denied)/i

/** Explains why Node.js failed when it looked for a `package.json` above its script; undefined for other output. */
export function packageScopeNote(output: string): string | undefined {
  const refused = REFUSED_PACKAGE_FILE.exec(output)?.[1]?.replace(/^\\\\\?\\/, '')
  if (refused === undefined) return undefined
  return `The sandbox refused Node's look for a package.json above the script (${refused}). \`node <script>\` from this shell reads past that; for a script another program starts, a package.json beside the script (\`{}\` is enough) ends the look there.`
}
