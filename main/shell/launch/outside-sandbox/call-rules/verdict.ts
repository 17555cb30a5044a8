/** Whether a call of a system program may run outside the sandbox. */
export type Verdict = { allowed: true } | { allowed: false; reason: string }

/** The verdict on a list of arguments. `refused` is the part of it that isn't accepted, if any. */
export function verdictOf(name: string, refused: string | undefined, platform: NodeJS.Platform): Verdict {
  if (refused === undefined) return { allowed: true }
  const inside = platform === 'darwin' ? `macOS refuses \`${name}\`` : `\`${name}\` sees only the processes of its own command`
  return { allowed: false, reason: `${name}: ${refused} keeps this call in the sandbox, where ${inside}. Leave it out.` }
}

export const notAvailable = (name: string): Verdict => ({ allowed: false, reason: `${name}: not available here.` })

export const quoted = (text: string) => `\`${text}\``
export const withoutValue = (option: string) => `${quoted(option)} without its value`
