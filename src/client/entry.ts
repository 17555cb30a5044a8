import '@tesselwick/desktop/page/trusted-types.ts'
import './lib/without-generated-code.ts'
import './style.css'
import { start } from './start.tsx'

start()
