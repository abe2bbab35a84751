import { listTables } from './list-tables.ts';
import { readTable } from './read-table.ts';

/** How the agent reads data in rows and columns. */
export const AGENT_TABLE_ACTIONS = { list_tables: listTables, read_table: readTable };
