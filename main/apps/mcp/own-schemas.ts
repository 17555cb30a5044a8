import { runInNewContext } from 'node:vm'
import type { JsonSchemaType, jsonSchemaValidator } from '@modelcontextprotocol/client'
import { AjvJsonSchemaValidator } from '@modelcontextprotocol/client/validators/ajv'

const CHECK_LIMIT_MS = 500

/**
 * Validates values against schemas that servers wrote. The time limit is for patterns whose search never ends, which would block the whole
 * app.
 */
export function createSchemaValidator(): jsonSchemaValidator {
  const ajv = new AjvJsonSchemaValidator()
  return {
    getValidator<Value>(schema: JsonSchemaType) {
      const check = inTime(() => ajv.getValidator<Value>(schema))
      return (value) => inTime(() => check(value))
    },
  }
}

/** Only the JavaScript engine can interrupt synchronous work, and it offers that for `vm` contexts. */
const inTime = <Answer>(work: () => Answer): Answer => runInNewContext('work()', { work }, { timeout: CHECK_LIMIT_MS }) as Answer
