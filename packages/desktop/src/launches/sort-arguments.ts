import { existsSync } from 'node:fs'
import { hostname } from 'node:os'
import path from 'node:path'
import { fileURLToPath } from 'node:url'

export type SortedArguments = {
  links: string[]
  /** Paths, whether anything is there or not, and `file:` addresses that lead to no path on this computer. */
  files: string[]
  /** Options with their values, and everything that is neither a link nor a file. */
  rest: string[]
}

/**
 * Sorts what a launch was asked to open. An argument after an option without "=" belongs to that option. After "--" there are only links
 * and files.
 */
export function sortArguments(launch: { arguments: string[]; workingFolder: string }, linkScheme: string): SortedArguments {
  const sorted: SortedArguments = { links: [], files: [], rest: [] }
  let hasOptions = true
  let isValue = false
  for (const one of launch.arguments) {
    if (hasOptions && one === '--') {
      hasOptions = false
      isValue = false
      continue
    }
    const isOption = hasOptions && one.startsWith('-')
    const file = isOption || isValue ? undefined : fileOf(one, launch.workingFolder)
    if (!isOption && one.toLowerCase().startsWith(`${linkScheme}:`)) sorted.links.push(one)
    else if (file !== undefined) sorted.files.push(file)
    else sorted.rest.push(one)
    isValue = isOption && !one.includes('=')
  }
  return sorted
}

function fileOf(argument: string, workingFolder: string): string | undefined {
  if (/^file:/i.test(argument)) return pathOfAddress(argument) ?? argument
  const file = path.resolve(workingFolder, argument)
  // A relative name may be any word.
  return path.isAbsolute(argument) || (argument && existsSync(file)) ? file : undefined
}

function pathOfAddress(address: string): string | undefined {
  try {
    const url = new URL(address)
    // Some file managers write this computer's own name.
    if (url.hostname === hostname().toLowerCase()) url.hostname = ''
    return fileURLToPath(url)
  } catch {
    return undefined
  }
}
