import { kebabCase } from 'change-case'
import type { Capability } from '../capabilities/capability.ts'
import { inputJSONSchema, type InputJSONSchema } from '../capabilities/input-json-schema.ts'

type FieldKind = 'boolean' | 'number' | 'value' | 'list' | 'pairs' | 'json'

/** How the command line reads one field of an input. */
export type Field = {
  name: string
  flag: string
  kind: FieldKind
  required: boolean
  choices?: string[]
  description?: string
  /** For a `json` field: text that isn't valid JSON is taken as a string. */
  acceptsText?: true
  /** For a `list` field: its items are numbers. */
  ofNumbers?: true
}

const known = new WeakMap<object, Field[]>()

/** Returns the fields of a capability's input, in order. */
function fieldsOf(capability: Capability): Field[] {
  const fields = known.get(capability) ?? readFields(capability)
  known.set(capability, fields)
  return fields
}

function readFields(capability: Capability): Field[] {
  const { $defs: shared = {}, properties = {}, required = [] } = inputJSONSchema(capability)
  return Object.entries(properties).map(([name, given]) => {
    const schema = resolved(given, shared)
    const kind = kindOf(schema)
    const choices = schema.enum?.filter((choice) => typeof choice === 'string')
    const description = schema.description ?? (typeof given === 'object' ? given.description : undefined)
    return {
      name,
      flag: capability.surfaces.cli?.flagNames?.[name] ?? kebabCase(name),
      kind,
      required: required.includes(name),
      ...(choices?.length && { choices }),
      ...(description && { description }),
      ...(kind === 'json' && acceptsText(schema, shared) && { acceptsText: true }),
      ...(kind === 'list' && typesOf(resolved(itemsOf(schema), shared)).every(isNumeric) && { ofNumbers: true }),
    }
  })
}

type Schema = InputJSONSchema
type Shared = NonNullable<Schema['$defs']>

function resolved(given: InputJSONSchema | boolean | undefined, shared: Shared): Schema {
  if (typeof given !== 'object') return {}
  const name = given.$ref?.replace('#/$defs/', '')
  return name !== undefined && Object.hasOwn(shared, name) ? resolved(shared[name], shared) : given
}

const typesOf = ({ type }: Schema): string[] => (type === undefined ? [] : [type].flat())
const isNumeric = (type: string) => type === 'integer' || type === 'number'
const itemsOf = ({ items }: Schema) => (Array.isArray(items) ? undefined : items)

/** Returns how a field with this schema is written on the command line. The caller resolves references. */
function kindOf(schema: Schema): FieldKind {
  const [type, ...others] = typesOf(schema)
  if (!type || others.length) return 'json'
  if (type === 'boolean') return 'boolean'
  if (isNumeric(type)) return 'number'
  if (type === 'string') return 'value'
  const { additionalProperties } = schema
  if (type === 'object') return typeof additionalProperties === 'object' && additionalProperties.type === 'string' ? 'pairs' : 'json'
  const items = itemsOf(schema)
  const [item, ...otherItems] = typeof items === 'object' ? typesOf(items) : []
  return type === 'array' && item && !otherItems.length && (item === 'string' || isNumeric(item)) ? 'list' : 'json'
}

function acceptsText(schema: Schema, shared: Shared): boolean {
  const choices = schema.anyOf ?? schema.oneOf
  if (choices) return choices.some((choice) => acceptsText(resolved(choice, shared), shared))
  const types = typesOf(schema)
  const isAnything = !types.length && !schema.enum && schema.const === undefined && !schema.allOf
  return isAnything || types.includes('string')
}

type ReadFields = {
  /** Fields that are read from the plain words, in order. */
  positional: Field[]
  flagged: Field[]
  /** The field that piped text fills. If it isn't positional as well, piped text is its only source. */
  stdin?: Field
  /** Whether the last positional field takes all remaining words. */
  takesTheRest: boolean
}

/** Returns which fields a subcommand reads from its words, its flags and its standard input. */
export function howFieldsAreRead(capability: Capability): ReadFields {
  const { positional: names = [], rest = false, stdin: piped } = capability.surfaces.cli ?? {}
  const fields = fieldsOf(capability)
  const positional = names.flatMap((name) => fields.find((field) => field.name === name) ?? [])
  const stdin = fields.find(({ name }) => name === piped)
  return {
    positional,
    flagged: fields.filter((field) => !positional.includes(field) && field !== stdin),
    ...(stdin && { stdin }),
    takesTheRest: positional.length > 0 && (rest || positional.at(-1)?.kind === 'list'),
  }
}
