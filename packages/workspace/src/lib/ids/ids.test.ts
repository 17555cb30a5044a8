/*
 * Checks the rules that ids must keep to serve as sort keys and as file or folder names. The first
 * tests mint ids and moments and compare their order, alone and through a `ChatOrder` that has
 * followed moments far ahead. The next ones feed broken ids and names to the schemas. The last one
 * goes through the choices of `chooseDeviceId`, with a fake digest and a fixed new id.
 */
import { expect, test } from 'vitest'
import { z } from 'zod'
import { ChatOrder } from './chat-order.ts'
import { chooseDeviceId, DeviceIdSchema, newDeviceId } from './device-id.ts'
import { ChatIdSchema, validateSubdomainPart } from './folder-name.ts'
import { createIdSchema } from './id-schema.ts'
import { idCreatedAt } from './mint.ts'
import { StoreId } from './store-id.ts'

test('ids created quickly one after the other are in order', () => {
  const minted = Array.from({ length: 5000 }, () => StoreId.newMessageId())
  expect(minted.toSorted()).toEqual(minted)
  expect(new Set(minted).size).toBe(minted.length)
})

test('what is added to a chat comes after all that it has, however far ahead a clock dated that, and other chats are not affected', () => {
  const [order, others] = [new ChatOrder(), new ChatOrder()]
  const now = Date.now()
  const timeOf = (id: string) => idCreatedAt(id)
  // Damaged or invented.
  order.follow(idCreatedAt('msg_7ZZZZZZZZZZZZZZZZZZZZZZZZZ'))
  // The id before this one holds a moment past `LAST_MOMENT`, so `follow` ignores it. This one
  // holds moment 0 and raises the lower bound only to 1. Neither may pull new ids away from the
  // present.
  order.follow(idCreatedAt('msg_00000000000000000000000000'))
  expect(timeOf(StoreId.newMessageId(order)) - now).toBeLessThan(60_000)
  const ahead = now + 3 * 366 * 24 * 60 * 60_000
  order.follow(ahead)
  // Ids and lone moments alternate because both must advance the same bound. After
  // `follow(ahead)`, `nextUlid` uses ahead + 1, `nextAlone` gives ahead + 3, and the next id gets
  // ahead + 4.
  const added = Array.from({ length: 50 }, () => [timeOf(StoreId.newMessageId(order)), order.nextAlone(Date.now()).getTime()]).flat()
  expect(added[0]).toBeGreaterThan(ahead)
  expect(new Set(added).size).toBe(added.length)
  expect(added.toSorted((one, other) => one - other)).toEqual(added)
  for (const made of [timeOf(StoreId.newMessageId(others)), timeOf(StoreId.newMessageId()), others.next(Date.now()).getTime()])
    expect(made - now).toBeLessThan(60_000)
})

test('every kind accepts its own ids and refuses those of the others', () => {
  const kinds = [
    [StoreId.SessionSchema, StoreId.newSessionId()],
    [StoreId.MessageSchema, StoreId.newMessageId()],
    [StoreId.PartSchema, StoreId.newPartId()],
    [StoreId.TabSchema, StoreId.newTabId()],
    [DeviceIdSchema, newDeviceId()],
  ] as const
  for (const [schema] of kinds) {
    expect(kinds.filter(([, id]) => schema.safeParse(id).success)).toHaveLength(1)
  }
  // Ids become names on disk, such as a device's folder, so they must hold no dots, colons or
  // slashes.
  for (const [, id] of kinds) expect(id).not.toMatch(/[.:/\\]/)
})

const ULID = '01JZZZZZZZZZZZZZZZZZZZZZZZ'
// In turn: a character short, one too many, another prefix, lower case, a first character above 7,
// which would overflow a ULID's 128 bits, and a trailing line feed.
test.each([`abc_${ULID.slice(1)}`, `abc_${ULID}0`, `abd_${ULID}`, `abc_${ULID.toLowerCase()}`, `abc_8${ULID.slice(1)}`, `abc_${ULID}\n`])(
  'the id %j is refused',
  (id) => {
    const schema = createIdSchema('abc_', 'Abc')
    expect(schema.safeParse(`abc_${ULID}`).success).toBe(true)
    expect(schema.safeParse(id).error?.issues.map(({ message }) => message)).toEqual(['Must be a valid ULID after prefix'])
  },
)

test.each([
  ['', ["Folder name can't be empty"]],
  ['a'.repeat(64), ['Folder name must be 63 characters or fewer']],
  ['a'.repeat(63), []],
  ['Ä'.repeat(64), ['Folder name must be 63 characters or fewer', 'Folder name can only contain lowercase letters, numbers, and hyphens']],
])('the folder name %j gets every rule that it breaks, and no later check runs', (name, messages) => {
  // The later check fails in just the cases that expect messages, so its own message would show up
  // if `continue: false` didn't stop it.
  const schema = z
    .string()
    .superRefine(validateSubdomainPart)
    .refine(() => messages.length === 0, 'a later check')
  expect((schema.safeParse(name).error?.issues ?? []).map(({ message }) => message)).toEqual(messages)
})

test.each([
  ['2026-07-03-cafe-book-the-launch-x7k2qd', true],
  ['..', false],
  ['a/b', false],
  ['C:', false],
  ['-rf', false],
  ['chat\n', false],
])('%j as a chat id: %s', (id, valid) => expect(ChatIdSchema.safeParse(id).success).toBe(valid))

const kept = newDeviceId()
const fresh = newDeviceId()
test.each([
  [{ deviceId: kept, hardwareId: '#here' }, 'here', { deviceId: kept, hardwareId: '#here', reason: 'kept', store: false }],
  [{ deviceId: kept, hardwareId: '#there' }, 'here', { deviceId: fresh, hardwareId: '#here', reason: 'other-hardware', store: true }],
  [{ deviceId: kept }, 'here', { deviceId: fresh, hardwareId: '#here', reason: 'other-hardware', store: true }],
  [{}, 'here', { deviceId: fresh, hardwareId: '#here', reason: 'new-install', store: true }],
  [{ deviceId: 'laptop', hardwareId: '#here' }, 'here', { deviceId: fresh, hardwareId: '#here', reason: 'new-install', store: true }],
  [
    { deviceId: kept, hardwareId: '#there' },
    undefined,
    { deviceId: kept, hardwareId: '#there', reason: 'kept-machine-id-unreadable', store: false },
  ],
  [{ deviceId: kept, hardwareId: 7 }, undefined, { deviceId: kept, reason: 'kept-machine-id-unreadable', store: false }],
  [{ hardwareId: '#there' }, undefined, { deviceId: fresh, reason: 'new-machine-id-unreadable', store: true }],
])('with %j stored on the machine %j, this launch writes as %j', (stored, machineId, choice) => {
  // `toStrictEqual` tells a missing `hardwareId` from an undefined one, so an unknown hash must
  // leave the key out.
  expect(chooseDeviceId({ stored, machineId, digest: (text) => `#${text}`, newId: () => fresh })).toStrictEqual(choice)
})
