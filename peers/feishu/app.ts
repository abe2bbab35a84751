/** The credentials of the bot that the user has registered at Feishu. */
export const FEISHU_APP = {
  id: 'cli_orvanebot2027',
  secret: 'Qw7-only-for-development-Zk3',
} as const;
