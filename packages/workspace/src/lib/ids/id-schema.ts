import { z } from 'zod'

/**
 * A schema for ids: the prefix followed by a ULID in upper case, so that sorting them as text sorts them by creation. The brand keeps the
 * id of a message from being used as that of a session.
 */
export function createIdSchema<Brand extends string>(prefix: string, brandName: Brand) {
  return z
    .string()
    .regex(new RegExp(`^${prefix}[0-7][0-9A-HJKMNP-TV-Z]{25}$`), { error: 'Must be a valid ULID after prefix' })
    .brand(brandName)
}
