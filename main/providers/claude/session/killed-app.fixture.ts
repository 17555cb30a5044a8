// An app with a session, which is then killed: `node killed-app.fixture.ts <program> <configuration folder>`.
import { ClaudeCodeSession } from './claude-code-session.ts'
import { nextMessage } from './read-messages.ts'

const [executablePath, configDir] = process.argv.slice(2)
const shape = { executablePath, configDir, modelId: 'opus', systemPrompt: '', builtInTools: [], tools: [] }
const session = new ClaudeCodeSession('slot', shape, () => {})
session.send([{ type: 'text', text: 'Hello' }])
await nextMessage(session)
process.kill(process.pid, 'SIGKILL')
