import { hostPathOf } from '../paths/spelling.ts'

/**
 * Converts shell paths in a program's arguments to host paths: whole arguments, and what follows the "=" of an option. Does nothing on
 * systems where both are the same.
 */
export function hostPathArgs(args: readonly string[], platform: NodeJS.Platform = process.platform): string[] {
  if (platform !== 'win32') return [...args]
  return args.map((arg) => {
    const [, option = '', value = arg] = /^(--?[\w-]+=)(.*)$/s.exec(arg) ?? []
    return /^\/(?:[a-z]|tmp)(?:\/|$)/i.test(value) ? option + hostPathOf(value, platform) : arg
  })
}
