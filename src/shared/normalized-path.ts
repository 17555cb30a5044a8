import type { OperatingSystem } from './os-conventions.ts'

/** A path spelled the one way that it can be spelled on its system, so that a folder is known however it was written. */
export function normalized(path: string, os: OperatingSystem): string {
  if (os !== 'windows') {
    const whole = `/${namesOf(path.split('/')).join('/')}`
    return os === 'mac' ? whole.toLowerCase() : whole
  }
  const written = path.replaceAll('/', '\\').replace(/^\\\\[?.]\\/, '')
  const drive = /^[a-z]:/i.exec(written)?.[0] ?? ''
  const start = drive || !written.startsWith('\\\\') ? `${drive}\\` : '\\\\'
  // Windows takes no notice of dots and spaces at the end of a name.
  const names = written.slice(drive.length).split('\\')
  return (start + namesOf(names.map((name) => (/^\.\.?$/.test(name) ? name : name.replace(/[. ]+$/, '')))).join('\\')).toLowerCase()
}

function namesOf(written: string[]): string[] {
  const names: string[] = []
  for (const name of written) {
    if (name === '..') names.pop()
    else if (name && name !== '.') names.push(name)
  }
  return names
}
