#pragma once

struct fts5_api;

namespace pelora {

// Makes known to a connection, for full-text indexes with titles in their first column:
//   fit(index, 1, 7.5, 2, 3.1): how well a row fits a query that asks for any of some words. Each has the number of the
//     query's phrases by which it is looked for, and what it counts. They stand in the order in which they were asked.
//   repeats(index): how often a row has what was asked for, up to ten times.
//   first_match(index): the first of the query's phrases that the row has, counted from 0.
bool addSearchRanking(fts5_api* api);

}  // namespace pelora
