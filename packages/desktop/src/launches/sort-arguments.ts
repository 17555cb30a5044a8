import { existsSync } from 'node:fs'
import path from 'node:path'
import { fileURLToPath } from 'node:url'

export type SortedArguments = {
  links: string[]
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
  try {
    const file = argument.startsWith('file:') ? fileURLToPath(argument) : path.resolve(workingFolder, argument)
    return argument && existsSync(file) ? file : undefined
  } catch {
    return undefined // The address doesn't name a file on this computer.
  }
}
