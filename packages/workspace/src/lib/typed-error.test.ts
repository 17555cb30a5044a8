import { expect, test } from 'vitest'
import { fileSystemError, TypedError } from './typed-error.ts'

test('a failed file operation keeps its message and its cause', () => {
  const thrown = new Error('ENOENT: no such file')
  expect(fileSystemError(thrown)).toMatchObject({ type: 'workspace-filesystem-error', message: thrown.message, cause: thrown })
  expect(fileSystemError('nothing').message).toBe('Unknown error')
})

test('a failed call contains the service’s answer', () => {
  const error = new TypedError.APICall('Refused', { responseBody: '{"why":"busy"}' })
  expect(error).toMatchObject({ type: 'workspace-api-call-error', responseBody: '{"why":"busy"}' })
  expect(error).toBeInstanceOf(Error)
})
