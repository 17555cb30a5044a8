import { isRecord } from '@tesselwick/shared/is-record.ts'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import { splitFrontMatter } from '@tesselwick/shared/split-front-matter.ts'
import { parse } from 'yaml'

export type SkillFrontmatter =
  | {
      ok: true
      body: string
      compatibility?: string
      description: string
      /** All keys in the front matter, for checks. */
      keys: string[]
      modelInvocable: boolean
      title?: string
      userInvocable: boolean
    }
  | { ok: false; reason: 'no-frontmatter' | 'unterminated' }
  | { ok: false; reason: 'unparsable'; detail: string }
  | { ok: false; reason: 'no-description'; keys: string[] }

/** Parses a whole `SKILL.md`. Throws with the reason if it doesn't describe a skill. */
export function parseFrontmatter(raw: string): SkillFrontmatter {
  const split = splitFrontMatter(raw)
  if (!split.ok) return { ok: false, reason: split.reason }
  const read = valuesOf(split.block)
  if ('detail' in read) return { ok: false, reason: 'unparsable', detail: read.detail }
  const { values } = read
  const keys = Object.keys(values)
  const description = textOf(values['description'])
  if (!description) return { ok: false, reason: 'no-description', keys }
  const { compatibility } = values
  const title = textOf(values['name'])
  return {
    ok: true,
    body: split.body.replaceAll('\r\n', '\n').trim(),
    ...(typeof compatibility === 'string' && { compatibility }),
    description,
    keys,
    modelInvocable: values['disable-model-invocation'] !== true,
    ...(title && { title }),
    userInvocable: values['user-invocable'] !== false,
  }
}

const textOf = (value: unknown) => (typeof value === 'string' ? value.trim() : '')

/** A longer block can't describe a skill, and parsing it would delay everybody who waits for the list. */
const MAX_BLOCK_LENGTH = 20_000

function valuesOf(block: string): { values: Record<string, unknown> } | { detail: string } {
  if (block.length > MAX_BLOCK_LENGTH) return { detail: `It is longer than ${MAX_BLOCK_LENGTH} characters` }
  try {
    return { values: mappingOf(block) }
  } catch (error) {
    try {
      return { values: mappingOf(sanitizeFrontmatter(block)) }
    } catch {
      // The error in the original text is more helpful to its author. After a colon, it repeats the line.
      return { detail: messageOf(error).replace(/:\n[^]*/, '') }
    }
  }
}

function mappingOf(block: string): Record<string, unknown> {
  const data: unknown = parse(block, { logLevel: 'error' })
  return isRecord(data) ? data : {}
}

const TOP_LEVEL = /^(\w+):(.*)$/

/** Repairs the most common mistake in front matter: a value with a colon but without quotes. */
const sanitizeFrontmatter = (block: string): string =>
  block
    .split('\n')
    .map((line) => {
      const [, key, rest = ''] = TOP_LEVEL.exec(line) ?? []
      const value = rest.trim()
      return key === undefined || /^(?:$|[>|]$|["'])/.test(value) || !value.includes(':') ? line : `${key}: |-\n  ${value}`
    })
    .join('\n')
