import { expect, test } from 'vitest'
import { AppManifestSchema } from './manifest.ts'

const isFine = (manifest: object) => AppManifestSchema.safeParse(manifest).success

test.each([
  [
    'node',
    '@scope/server@1.2.3 server server@latest server@^2.0.0',
    '--eval ../server server.tgz a/b a@file:b a@https://b.test git+ssh://a @scope a@b/c',
  ],
  [
    'python',
    'mcp-server mcp_server==1.2 mcp-server[cli]==1.0 server@1.2',
    '--from ./server server.whl server>=1 server@https://b.test server.zip',
  ],
  ['bundled', 'apple-mail', '../apple-mail Mail --apple'],
])('a local server of %s is a package from its registry, and nothing else that an installer accepts', (runtime, packages, others) => {
  const taken = (names: string) =>
    names.split(' ').filter((name) => isFine({ type: 'mcp-local', runtime, package: name, auth: { kind: 'none' } }))
  expect(taken(packages)).toEqual(packages.split(' '))
  expect(taken(others)).toEqual([])
})

test('an address is a web address without a secret in it', () => {
  const taken = ['https://a.test/b', 'http://127.0.0.1:8080', 'javascript:alert(1)', 'https://robin:secret@a.test', 'a.test', ''].filter(
    (url) => isFine({ type: 'web', url }),
  )
  expect(taken).toEqual(['https://a.test/b', 'http://127.0.0.1:8080'])
})
