/*
 * Fills the registry with bare entries that set no `where`, and gives a description-only browser
 * service, so that `canUse` finds these abilities.
 */
import { TOOL_NAMES } from '@tesselwick/workspace/lib/agent-tools/tools/tool-schemas.ts'
import { z } from 'zod'
import { browserOfCalls, type BrowserOfCalls } from '../bash-call/bash-services.ts'
import type { Capability } from './capability.ts'
import { CAPABILITIES, installCapabilities } from './registry.ts'

/** Installs all tools and commands that rooms provide. Returns a function that removes them again. */
export function installEveryAbility(commands: readonly string[] = ['activity', 'app', 'chats', 'memory', 'task']): () => void {
  // A copy, so that later changes to the registry can't alter what is put back.
  const before = Array.from(CAPABILITIES)
  const named = { summary: '', input: z.object({}) }
  const tools = Object.values(TOOL_NAMES).map((name) => ({ ...named, name: `tool.${name}`, surfaces: { tool: { name } } }))
  // One subcommand is enough, because `canUse` compares only the first word.
  const words = commands.map((word) => ({ ...named, name: `${word}.list`, surfaces: { cli: { words: [word, 'list'] } } }))
  installCapabilities([...tools, ...words] as unknown as Capability[])
  const takeBack = browserOfCalls.from({ description: () => '' } as BrowserOfCalls).give()
  return () => {
    installCapabilities(before)
    takeBack()
  }
}
