import { hostPathOf } from '../paths/spelling.ts'

/**
 * A program's arguments with the shell's paths as the computer spells them: whole arguments, and what follows the
 * "=" of an option. On systems that spell paths as the shell does, nothing changes.
 */
export function hostPathArgs(args: readonly string[], platform: NodeJS.Platform = process.platform): string[] {
  if (platform !== 'win32') return [...args]
  return args.map((arg) => {
    const [, option = '', value = arg] = /^(--?[\w-]+=)(.*)$/s.exec(arg) ?? []
    return /^\/(?:[a-z]|tmp)(?:\/|$)/i.test(value) ? option + hostPathOf(value, platform) : arg
  })
}
