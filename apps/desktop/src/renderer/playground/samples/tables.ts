/*
 * Provides sample tables and the helper that builds them from compact rows. Columns are declared
 * once, by key, and the values of a row are assigned to the keys by position. Some tables add a
 * title or file names beside the columns and rows, and a second helper derives a smaller version
 * that keeps those titles. Totals and rates are plain numbers, so they have to be updated by hand
 * with the values they depend on.
 */
import type { TableBlockData } from '@zorva-agent/ui/table/table-data.ts';

/**
 * Creates a table. `columns` contains the label and the type of each column, by the column's key. Each row is a list of
 * values in the order of the columns.
 */
export function tableOf(columns: Record<string, [label: string, type?: string]>, rows: unknown[][]): TableBlockData {
  // The key order of `columns` decides which value goes where: in itemSheet, the row Chair, 35,
  // 210 becomes item, qty and price. Missing values become undefined and surplus ones are dropped.
  // Keys must not look like whole numbers, because JavaScript lists such keys first, whatever
  // their written order.
  return {
    columns: Object.entries(columns).map(([key, [label, type]]) => ({ key, label, type })),
    rows: rows.map((values) => Object.fromEntries(Object.keys(columns).map((key, index) => [key, values[index]]))),
  };
}

/** Returns the table without the column `leftOut` and without its last row. */
export function shortened({ columns, rows, ...titles }: TableBlockData, leftOut: string): TableBlockData {
  // Works on copies, so the given table stays as it was. The rows keep the key of the removed
  // column with the value undefined. For costSheet without headcount, four columns remain and the
  // Total row is gone. A table without rows stays without rows.
  return {
    ...titles,
    columns: columns.filter(({ key }) => key !== leftOut),
    rows: rows.slice(0, -1).map((row) => ({ ...row, [leftOut]: undefined })),
  };
}

export const regionalTargets = tableOf(
  {
    region: ['Region', 'text'],
    revenue: ['Revenue', 'currency'],
    growth: ['YoY Growth', 'percent'],
    customers: ['Customers', 'number'],
    onTarget: ['On Target', 'boolean'],
  },
  [
    ['North America', 4_200_000, 0.152, 342, true],
    ['Europe', 2_650_000, 0.081, 218, false],
    ['Asia Pacific', 1_940_000, 0.234, 187, true],
    ['Latin America', 610_000, -0.045, 64, false],
    ['Middle East', 430_000, 0.11, 39, false],
    ['Africa', 180_000, 0.67, 23, true],
  ],
);

export const apiKeys = tableOf(
  { name: ['Name', 'text'], prefix: ['Key Prefix', 'text'], created: ['Created', 'date'], status: ['Status', 'badge'] },
  [
    ['Production', 'sample...0001', 'Jan 15, 2026', 'Active'],
    ['Staging', 'sample...0002', 'Dec 3, 2025', 'Active'],
    ['Development', 'sample...0003', 'Nov 20, 2025', 'Revoked'],
    ['CI/CD Pipeline', 'sample...0004', 'Feb 1, 2026', 'Active'],
  ],
);

/**
 * Margins are fractions of the revenue: North has (1,200,000 - 840,000) / 1,200,000 = 0.3. The
 * Total row is an ordinary row that sums the others, except for its margin, which is 891,500 /
 * 3,080,000, rounded to 0.289. It has to stay last if `shortened` is to remove it.
 */
export const costSheet = tableOf(
  {
    region: ['Region', 'text'],
    revenue: ['Q1 Revenue', 'currency'],
    cost: ['Q1 Cost', 'currency'],
    margin: ['Margin', 'percent'],
    headcount: ['HC', 'number'],
  },
  [
    ['North', 1_200_000, 840_000, 0.3, 45],
    ['South', 890_000, 623_000, 0.3, 32],
    ['East', 650_000, 487_500, 0.25, 28],
    ['West', 340_000, 238_000, 0.3, 15],
    ['Total', 3_080_000, 2_188_500, 0.289, 120],
  ],
);

export const teamSheet = tableOf(
  {
    name: ['Name', 'text'],
    role: ['Role', 'text'],
    level: ['Level', 'text'],
    salary: ['Salary', 'currency'],
    startDate: ['Start Date', 'text'],
  },
  [
    ['Mika Orrell', 'Manager', 'M1', 182_000, 'Mar 2022'],
    ['Ren Halvik', 'Staff Engineer', 'L6', 191_000, 'Jun 2021'],
    ['Noa Tesseri', 'Senior Engineer', 'L5', 164_000, 'Jan 2023'],
    ['Ilse Varnok', 'Engineer', 'L4', 131_000, 'Sep 2024'],
  ],
);

/**
 * tableOf returns just columns and rows, so spreading it after the title does not overwrite the
 * title.
 */
export const salesTable = {
  title: 'Sales by Region',
  ...tableOf(
    {
      region: ['Region', 'text'],
      revenue: ['Revenue', 'currency'],
      growth: ['Growth', 'percent'],
      units: ['Units Sold', 'number'],
      status: ['Status', 'badge'],
    },
    [
      ['North America', 1_580_000, 0.124, 12_100, 'Active'],
      ['Europe', 990_000, 0.067, 7400, 'Active'],
      ['Asia Pacific', 1_210_000, 0.215, 9800, 'Active'],
      ['Latin America', 440_000, -0.032, 3100, 'Revoked'],
      ['Africa', 310_000, 0.158, 1900, 'Active'],
    ],
  ),
};

export const keyTable = {
  title: 'API Keys',
  ...tableOf({ name: ['Name', 'text'], active: ['Active', 'boolean'], status: ['Status', 'badge'] }, [
    ['Production', true, 'Passing'],
    ['Staging', true, 'Passing'],
    ['Legacy', false, 'Failed'],
  ]),
};

/**
 * The change is q2 / q1 - 1, so East has 850,000 / 800,000 - 1 = 0.0625, rounded to 0.063. The
 * total is q1 + q2; the column has the type formula, but its cells hold the finished numbers.
 */
export const revenueSheet = {
  filename: 'Q1_Revenue.xlsx',
  sheetName: 'Summary',
  ...tableOf(
    {
      region: ['Region', 'text'],
      q1: ['Q1', 'currency'],
      q2: ['Q2', 'currency'],
      change: ['Change', 'percent'],
      total: ['Total', 'formula'],
    },
    [
      ['North', 500_000, 560_000, 0.12, 1_060_000],
      ['South', 400_000, 380_000, -0.05, 780_000],
      ['East', 800_000, 850_000, 0.063, 1_650_000],
      ['West', 310_000, 372_000, 0.2, 682_000],
    ],
  ),
};

export const itemSheet = tableOf(
  { item: ['Item', 'text'], qty: ['Quantity', 'number'], price: ['Price', 'currency'] },
  [
    ['Desk lamp', 120, 39],
    ['Notebook', 1500, 4],
    ['Chair', 35, 210],
  ],
);

/**
 * Plain tuples of tool, permission and description, and not a table from tableOf. `as const` keeps
 * the permissions as literal types, so code that reads them can tell the three values apart.
 */
export const toolPermissions = [
  ['Read', 'allowed', 'Read files from disk'],
  ['Write', 'ask', 'Write files to disk'],
  ['Edit', 'ask', 'Edit existing files'],
  ['Bash', 'ask', 'Execute shell commands'],
  ['Grep', 'allowed', 'Search file contents'],
  ['Glob', 'allowed', 'Find files by pattern'],
  ['WebFetch', 'allowed', 'Fetch URL content'],
  ['WebSearch', 'blocked', 'Search the web'],
] as const;
