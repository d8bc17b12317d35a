/** What an agent may use: its toolsets, and the MCP servers that bring more. */
export { McpManagement } from './mcp/management.tsx';
export { Tools } from './page.tsx';
