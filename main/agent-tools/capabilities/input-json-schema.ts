import { z } from 'zod'
import type { Capability } from './capability.ts'

export type InputJSONSchema = z.core.JSONSchema.JSONSchema

const schemas = new WeakMap<z.ZodObject, InputJSONSchema>()

/** Returns what a capability accepts as JSON Schema. Fields with a default are not required. */
export function inputJSONSchema({ input }: Pick<Capability, 'input'>): InputJSONSchema {
  const schema = schemas.get(input) ?? z.toJSONSchema(input, { io: 'input', unrepresentable: 'any' })
  schemas.set(input, schema)
  return schema
}
