/** A server for an app in one file, as its package would contain it. Its only tool runs the code that it gets. */
export const MCP_PROGRAM = `
const { createInterface } = require('node:readline')
process.stderr.write('Serving\\n')
if (process.argv[2] === 'ends') { process.stderr.write('No such account\\n'); process.exit(3) }
const answers = {
  initialize: ({ protocolVersion }) => ({ protocolVersion, capabilities: { tools: {} }, serverInfo: { name: 'program', version: '1' } }),
  'tools/list': () => ({ tools: [{ name: 'run', inputSchema: { type: 'object' } }] }),
  'tools/call': ({ arguments: { script } }) => {
    let text
    try { text = String(new Function('require', script)(require)) } catch (error) { text = String(error.code ?? error) }
    return { content: [{ type: 'text', text }] }
  },
}
createInterface({ input: process.stdin }).on('line', (line) => {
  const { id, method, params } = JSON.parse(line)
  if (id === undefined) return
  const answer = answers[method]
  const body = answer ? { result: answer(params) } : { error: { code: -32601, message: 'No ' + method } }
  process.stdout.write(JSON.stringify({ jsonrpc: '2.0', id, ...body }) + '\\n')
})
`

/** Replaces pnpm: puts the server's package where pnpm would, and records each installation. */
export const PNPM = `
const { appendFileSync, mkdirSync, symlinkSync, writeFileSync } = require('node:fs')
const [command, specifier] = process.argv.slice(2)
const name = specifier.replace(/(?<=.)@.*/, '')
if (name === 'missing' || specifier.endsWith('@gone')) { process.stderr.write('[ERR_PNPM_FETCH_404] No such package\\n' + 'and more '.repeat(99)); process.exit(1) }
mkdirSync('data', { recursive: true })
appendFileSync('data/installs', command + ' ' + specifier + '\\n')
const home = 'node_modules/.pnpm/' + specifier + '/node_modules/' + name
mkdirSync(home, { recursive: true })
symlinkSync(require('node:path').resolve(home), 'node_modules/' + name, 'junction')
writeFileSync(home + '/package.json', JSON.stringify({ bin: { first: name === 'empty' ? 'gone.js' : './server.cjs', other: 'x' } }))
writeFileSync(home + '/server.cjs', ${JSON.stringify(MCP_PROGRAM)})
`
