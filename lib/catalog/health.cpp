#include <fstream>
#include <sstream>

#include "catalog/healthInt.h"
#include "catalog/loggerInt.h"

namespace HrbLib {

Health::Health(const std::string& directory, const std::string& fileName)
    : mPath(directory + "/" + fileName), mHostName(HostNameText()) {}

bool Health::GetHealthStatus(std::string& time, std::string& host, std::string& name,
                             std::string& status, std::string& reason) const {
    std::ifstream file(mPath);
    std::string line;
    std::string clock;
    std::getline(file, line);
    std::istringstream words(line);
    reason.clear();
    if (!(words >> time >> clock >> host >> name >> status)) {
        return false;
    }
    if (status == "unhealthy") {
        words >> reason;
    }
    time += " " + clock;
    return true;
}

void Health::SetHealthStatus(const std::string& name, const std::string& status,
                             const std::string& reason) {
    std::ostringstream rest;
    {
        std::ifstream file(mPath);
        std::string line;
        std::getline(file, line);
        while (std::getline(file, line)) {
            rest << line << '\n';
        }
    }
    std::ofstream file(mPath);
    file << LocalTimeText() << ' ' << mHostName << ' ' << name << ' ' << status
         << (status == "unhealthy" ? " " + reason : "") << '\n'
         << rest.str();
}

}  // namespace HrbLib
