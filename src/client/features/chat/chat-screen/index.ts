export { ChatScreen } from './chat-screen.tsx'
export { ChatScreenServicesContext, type ChatScreenServices } from './chat-screen-services.ts'
