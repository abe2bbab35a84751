import { listTables } from './list-tables.ts';
import { readTable } from './read-table.ts';

/** Actions with which the agent reads tables. */
export const AGENT_TABLE_ACTIONS = { list_tables: listTables, read_table: readTable };
