import type { AppAuth, AppManifest } from '../../../src/shared/apps/manifest.ts'

const DEFAULTS = { api: { kind: 'bearer' }, mcp: { kind: 'oauth' }, 'mcp-local': { kind: 'none' }, web: { kind: 'bearer' } } as const

/**
 * Parses `--auth`, which says how an app signs in or where its key goes. Throws a message for the agent if the app's type doesn't support
 * the value.
 */
export function parseAuth(given: string | undefined, type: AppManifest['type']): AppAuth {
  const value = given?.trim() ?? ''
  if (!value) return DEFAULTS[type]
  const [, word = '', , rest = ''] = /^([a-z]+)(:\s*(.+))?$/.exec(value) ?? []
  if (type === 'mcp-local') {
    if (value === 'none') return { kind: 'none' }
    if (word === 'env' && rest) return { kind: 'env', envVar: rest }
    throw new Error(`a local server takes none, or env:<VAR> when it reads a key from its environment (got "${value}").`)
  }
  const isMcp = type === 'mcp'
  if (value === 'oauth' || value === 'bearer' || value === 'none') return { kind: value }
  if (word === 'basic') {
    if (isMcp) throw new Error('basic is for API apps. An MCP app takes oauth, bearer, header:<Name>, or none.')
    return rest ? { kind: 'basic', user: rest } : { kind: 'basic' }
  }
  if (word === 'header' && rest) return { kind: 'header', header: rest }
  if (word === 'query' && rest) {
    if (isMcp) throw new Error('an MCP app cannot take its key in the query string.')
    return { kind: 'query', param: rest }
  }
  const list = isMcp
    ? 'oauth, bearer, header:<Name>, or none'
    : "oauth (only where the directory's set-up line says so), bearer, basic, basic:<user>, header:<Name>, query:<param>, or none"
  throw new Error(`--auth takes ${list} (got "${value}").`)
}
