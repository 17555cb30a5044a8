import { runInNewContext } from 'node:vm'
import type { JsonSchemaType, jsonSchemaValidator } from '@modelcontextprotocol/client'
import { AjvJsonSchemaValidator } from '@modelcontextprotocol/client/validators/ajv'

const CHECK_LIMIT_MS = 500

/** Checks values by schemas that servers wrote. One with a pattern that never ends its search would hold up the whole app. */
export function createSchemaValidator(): jsonSchemaValidator {
  const ajv = new AjvJsonSchemaValidator()
  return {
    getValidator<Value>(schema: JsonSchemaType) {
      const check = inTime(() => ajv.getValidator<Value>(schema))
      return (value) => inTime(() => check(value))
    },
  }
}

/** Work that yields to nothing is ended by the engine alone, which does so for its contexts. */
const inTime = <Answer>(work: () => Answer): Answer => runInNewContext('work()', { work }, { timeout: CHECK_LIMIT_MS }) as Answer
